import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ClientEvent, TarveskClient } from '@tarvesk/client';
import type { ServiceRequest } from '@tarvesk/service';
import { until } from '../../../../tests/patience.ts';
import type { Bots } from '../src/bots.ts';
import { botMessage } from '../src/messages.ts';
import { createPolls } from '../src/polls.ts';
import { botRoutes } from '../src/routes.ts';
import { runBot } from '../src/running-bot.ts';
import { type Bot, openBotStore } from '../src/store.ts';

function openBot(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'bot-'));
  const store = openBotStore(join(folder, 'bots.sqlite'));
  t.after(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const bot = store.addBot(
    { login: 'echo_bot', userId: 'echo_bot:a.test', name: 'Echo', kind: 'bot', creator: null },
    '{}',
    Date.now(),
  );
  return { store, bot };
}

const HOST = { onEvent() {}, onOnline() {}, onOver() {}, now: Date.now, log() {} };

test('a lost text is repeated only to whom it was written, or to a member of its group', async (t) => {
  const { store, bot } = openBot(t);
  const at = Date.now();
  store.keepSent(bot.id, { msgId: 'direct', chatId: 'ann:a.test', text: 'hi', at });
  store.keepSent(bot.id, { msgId: 'group', chatId: '!group:a.test', text: 'all', at });

  const repeated: string[] = [];
  let hear: (event: ClientEvent) => void = () => {};
  const client = {
    async connectRealtime(listener: typeof hear) {
      hear = listener;
    },
    serializeState: () => ({}),
    getRoom: async () => ({ owner: 'owner:a.test', members: ['ann:a.test', 'bob:a.test'] }),
    resendText: async (peer: string, msgId: string) => void repeated.push(`${peer} ${msgId}`),
    resendRoomText: async (_: string, peer: string, msgId: string) => void repeated.push(`${peer} ${msgId}`),
  } as unknown as TarveskClient;
  const running = runBot({ bot, client, store, ...HOST });
  await running.connect();
  for (const peer of ['left:a.test', 'bob:a.test', 'owner:a.test', 'ann:a.test']) {
    hear({ kind: 'resend', peer, msgIds: ['direct', 'group'] } as ClientEvent);
  }
  // Older clients don't say what they miss.
  hear({ kind: 'resend', peer: 'ann:a.test' } as ClientEvent);
  await until(() => repeated.length >= 5);
  running.end();
  assert.deepEqual(repeated.sort(), [
    'ann:a.test direct',
    'ann:a.test direct',
    'ann:a.test group',
    'bob:a.test group',
    'owner:a.test group',
  ]);
});

test('a bot answers at once, however long its state takes to write', async (t) => {
  const { store, bot } = openBot(t);
  function saveState(id: number, state: string) {
    for (const end = performance.now() + 100; performance.now() < end; );
    return store.saveState(id, state);
  }
  const client = { serializeState: () => ({}), sendTextWithId: async () => {} } as unknown as TarveskClient;
  const running = runBot({ bot, client, store: { ...store, saveState }, ...HOST });
  const from = performance.now();
  for (let n = 0; n < 10; n++) await running.send('ann:a.test', 'hi');
  assert.ok(performance.now() - from < 2000);
  running.end();
});

test('long texts reach the program in several answers', (t) => {
  const { store, bot } = openBot(t);
  const ann = { id: 'ann:a.test', username: 'ann', is_bot: false } as const;
  for (const [id, length] of [5_000_000, 3_000_000, 10, 3_000_000, 10].entries())
    store.addUpdate(bot.id, {
      message_id: String(id),
      from: ann,
      chat: { id: ann.id, type: 'private' },
      date: 0,
      text: 'x'.repeat(length),
    });
  const answers: number[] = [];
  for (let next = 0; ; ) {
    const updates = store.updates(bot.id, next, 100);
    if (updates.length === 0) break;
    answers.push(updates.length);
    next = (updates.at(-1)?.update_id ?? 0) + 1;
  }
  assert.deepEqual(answers, [1, 2, 2]);
});

test('a program is told of what nobody has signed', () => {
  const event = {
    kind: 'text',
    from: 'owner:a.test',
    roomId: '!news:a.test',
    msgId: 'm',
    text: 'Sell',
  } as ClientEvent;
  const marks = [undefined, 'Sell'].map(
    (unsigned) => botMessage(Object.assign({ ...event }, { unsigned }), 'echo_bot:a.test', 0)?.unsigned,
  );
  assert.deepEqual(marks, [undefined, true]);
});

test('a program that sends without an end holds up no other bot, and nothing is sent for one that has left', async (t) => {
  const { store, bot: busy } = openBot(t);
  const quiet = store.addBot({ ...busy, login: 'quiet_bot', userId: 'quiet_bot:a.test' }, '{}', Date.now());
  let sent = 0;
  async function send() {
    for (const end = performance.now() + 0.5; performance.now() < end; );
    return { msgId: `${sent++}` };
  }
  const running = new Map([busy, quiet].map(({ id }) => [id, { send }]));
  const bots = { running, isOver: () => false } as unknown as Bots;
  const routes = botRoutes({ store, bots, polls: createPolls(), adminToken: 'secret', now: Date.now });
  const ask = async ({ token }: Bot, closed = false) =>
    routes.at(-1)?.handle({
      path: `/bot${token}/sendMessage`,
      query: new URLSearchParams({ chat_id: 'ann:a.test', text: 'hi' }),
      req: { method: 'GET' },
      res: { closed },
    } as unknown as ServiceRequest);
  const all = Array.from({ length: 500 }, () => ask(busy));
  await ask(quiet);
  assert.ok(sent < 100, `${sent} came first`);
  await Promise.all([...all, ask(quiet, true)]);
  assert.equal(sent, 501);
});
