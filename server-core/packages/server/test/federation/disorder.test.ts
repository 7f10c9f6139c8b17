/**
 * A user edits, deletes and erases things in a chat with somebody on another homeserver. The requests go by two
 * roads, one of which keeps no order. In the end the last word counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { FED, twoServers } from './homeserver.ts';

const STEPS = 40;

/** Random numbers from 0 to 1. The same seed gives the same ones. */
function dice(seed: number): () => number {
  let state = seed * 7919;
  return () => {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}

for (const seed of [1, 2, 3, 4, 5, 6, 7, 8]) {
  test(`a chat of which half comes late and in any order ends as it was written, seed ${seed}`, async (t) => {
    const roll = dice(seed);
    const { clock, home, peer, ann, bob } = await twoServers(t);
    const texts = new Map<string, string>();
    const late: { route: string; body: object }[] = [];

    async function post(route: string, fields: object): Promise<void> {
      const body = home.signFed('peer.test', FED + route, { from: ann, to: bob, ...fields }, ann);
      if (roll() < 0.6) late.push({ route, body });
      else await home.post('peer.test', route, body);
    }
    async function deliverLate(share: number): Promise<void> {
      while (late.length > 0 && roll() < share) {
        const [packet] = late.splice(Math.floor(roll() * late.length), 1);
        if (packet) {
          await home.post('peer.test', packet.route, packet.body, { 'x-tarvesk-dd': peer.ddSecret });
        }
      }
    }

    for (let step = 0; step < STEPS; step++) {
      clock.now += 1000 + Math.floor(roll() * 100_000);
      const [deed, editedAt, text] = [roll(), clock.now, `step ${step}`];
      const msgId = [...texts.keys()][Math.floor(roll() * texts.size)];
      if (deed < 0.35) {
        texts.set(`m${step}`, text);
        await post('send', { msgId: `m${step}`, text });
      } else if (deed < 0.6 && msgId) {
        texts.set(msgId, text);
        await post('edit', { msgId, text, editedAt });
      } else if (deed < 0.72 && msgId) {
        texts.delete(msgId);
        await post('delete-request', { msgId });
      } else if (deed < 0.77) {
        const msgIds = [...texts.keys()];
        texts.clear();
        await post('conv-purge', { msgIds, mediaIds: [] });
      } else {
        await deliverLate(0.6);
      }
    }
    await deliverLate(1.1);
    const held = peer.heldBy(bob).map((envelope) => [envelope?.msgId, envelope?.text]);
    assert.deepEqual(Object.fromEntries(held), Object.fromEntries(texts));
  });
}
