/**
 * A room's homeserver is killed while people of two homeservers write. Every post that it has answered is in the journal,
 * once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { homeserverProcess, type Json, type User } from './homeserver-process.ts';
import { freePorts } from './ports.ts';

const KILLS = 5;
const LONGEST_LIFE_MS = 300;

test('no answered post is lost or doubled when a room’s home is killed again and again', async (t) => {
  const domains = ['home.test', 'away.test'];
  const ports = await freePorts(domains.length);
  const resolver = Object.fromEntries(domains.map((domain, n) => [domain, `http://127.0.0.1:${ports[n]}`]));
  const env = { TARVESK_RESOLVER: JSON.stringify(resolver) };
  const [home, away] = [homeserverProcess(t, 'home.test', env), homeserverProcess(t, 'away.test', env)];
  await Promise.all([home, away].map((server, n) => server.start(Number(ports[n]))));
  const [ann, bob, cid] = [
    await home.register('ann'),
    await home.register('bob'),
    await away.register('cid'),
  ];
  const { id } = await ann.call('rooms/create', { type: 'group', gk: true });
  const roomId = String(id);
  for (const { userId } of [bob, cid]) await ann.call('rooms/invite', { roomId, userId });

  /** The posts that the member elsewhere got over the live link, by their numbers. */
  const heard = new Map<unknown, unknown>();
  cid.connect({ device: 'phone' }).onmessage = ({ data }) => {
    const { type, post } = JSON.parse(String(data)) as { type: string; post: Json };
    if (type !== 'channel-post') return;
    assert.equal(heard.get(post.rseq) ?? post.msgId, post.msgId, 'a number given out twice');
    heard.set(post.rseq, post.msgId);
  };

  let killing = true;
  const answered = new Map<string, unknown>();
  /** Sends one post after another, each until it has an answer. */
  async function write(user: User, writer: number): Promise<void> {
    for (let count = 0; killing; count++) {
      const msgId = `${user.userId} ${writer} ${count}`;
      const post = { roomId, msgId, epoch: 1, ct: 'c0ffee', nonce: '00' };
      let reply: Json | null = null;
      while (killing && !reply) {
        reply = await user.call('rooms/channel/post', post).catch(() => null);
        if (!reply) await setTimeout(20);
      }
      if (reply) answered.set(msgId, reply.rseq);
    }
  }
  t.after(() => {
    killing = false;
  });
  const writing = Promise.all([0, 1, 2, 3].flatMap((n) => [ann, bob, cid].map((user) => write(user, n))));
  // On a busy machine the server may be killed before its first answer. Then it is killed more often.
  for (let count = 0; count < KILLS || answered.size <= KILLS; count++) {
    await setTimeout(Math.random() * LONGEST_LIFE_MS);
    await home.kill();
    await home.start(Number(ports[0]));
  }
  killing = false;
  await writing;

  const journal: Json[] = [];
  for (let page: Json = { more: true }; page.more; ) {
    const parameters = new URLSearchParams({ roomId, r: '1', limit: '1000', afterR: String(journal.length) });
    page = await ann.call(`rooms/channel/history?${parameters}`);
    journal.push(...(page.posts as Json[]));
  }
  const stored = new Map(journal.map(({ msgId, rseq }) => [String(msgId), rseq]));
  assert.equal(stored.size, journal.length, 'a post stands twice');
  assert.deepEqual(
    journal.map(({ rseq }) => rseq),
    journal.map((_, index) => index + 1),
  );
  for (const [msgId, rseq] of answered) assert.equal(stored.get(msgId), rseq, msgId);
  for (const [rseq, msgId] of heard)
    assert.equal(stored.get(String(msgId)), rseq, 'heard of a post that is not there');
  t.diagnostic(`${journal.length} posts, ${heard.size} heard live`);
});
