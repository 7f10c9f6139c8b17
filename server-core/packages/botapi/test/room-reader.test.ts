import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ClientEvent } from '@tarvesk/client';
import { until } from '../../../../tests/patience.ts';
import { createRoomReader } from '../src/room-reader.ts';
import { openBotStore } from '../src/store.ts';

const ROOM = '!news:a.test';
const post = (rseq: number) => ({ kind: 'text', roomId: ROOM, rseq, text: `${rseq}` }) as ClientEvent;

/** A bot that knows the room's first post; its homeserver has ten. */
function reader(t: TestContext, isDown: () => boolean = () => false, others: readonly string[] = []) {
  const folder = mkdtempSync(join(tmpdir(), 'reader-'));
  const store = openBotStore(join(folder, 'bots.sqlite'));
  t.after(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  for (const roomId of [...others, ROOM]) store.setHead(1, roomId, 1);
  const heard: (number | undefined)[] = [];
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const rooms = createRoomReader({
    botId: 1,
    store,
    client: {
      nowMs: Date.now,
      listRooms: async () => [],
      async getJournal(roomId, options) {
        const afterR = options?.afterR ?? 0;
        // As a homeserver that always has one more.
        if (roomId !== ROOM)
          return { posts: [{ ...post(afterR + 1), roomId }], more: true, headR: 0, minR: 1 };
        if (isDown()) throw Object.assign(new Error('busy'), { status: 503 });
        const posts = Array.from({ length: 10 }, (_, n) => post(n + 1));
        return {
          posts: posts.filter(({ rseq = 0 }) => rseq > afterR),
          more: false,
          headR: 10,
          minR: 1,
        };
      },
    },
    onEvent: ({ roomId, rseq }) => roomId === ROOM && heard.push(rseq),
    log: () => {},
  });
  return { rooms, heard };
}

test('missed posts are read although new ones never stop coming', async (t) => {
  const { rooms, heard } = reader(t);
  for (const rseq of [8, 9, 10]) {
    rooms.noted(post(rseq));
    t.mock.timers.tick(300);
  }
  await until(() => heard.length > 0);
  assert.deepEqual(heard, [2, 3, 4, 5, 6, 7, 8, 9, 10]);
});

test('a room that could not be read is read later, without a new post in it', async (t) => {
  let asked = 0;
  const { rooms, heard } = reader(t, () => ++asked === 1);
  rooms.catchUp();
  t.mock.timers.tick(500);
  await until(() => asked > 0);
  await until(() => {
    t.mock.timers.tick(10_000);
    return heard.length > 0;
  });
  assert.equal(heard.at(-1), 10);
});

test('a room without an end keeps no other from being read', async (t) => {
  const { rooms, heard } = reader(t, undefined, ['!endless:evil.test']);
  rooms.catchUp();
  t.mock.timers.tick(500);
  await until(() => heard.length === 9);
  rooms.stop();
});
