/** Kills the host at random points of a long backlog: its storage is the only witness. */
import assert from 'node:assert/strict';
import { randomInt } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { seededChoice } from '../../../../tests/random.ts';
import { Correspondent, Feed, login, textOf } from './support/feed.ts';

const BACKLOG = 10_000;
/** Messages that arrive while the client works on the backlog, and after. */
const LIVE = 1000;
const KILLS = 50;
/** Far more turns than a whole run takes. */
const MAX_TURNS = 100_000;

interface Disk {
  state: ClientState;
  /** The texts in the order in which the host first wrote them. */
  texts: Set<string>;
}

test('every message once and in order, and no acknowledgement above what is stored', async (t) => {
  // The clock moves by a millisecond a turn, so that a run with the same seed repeats exactly.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: Date.now() });
  const seed = Number(process.env.SEED) || randomInt(2 ** 31);
  const random = seededChoice(seed);
  const peers = ['boris:y.org', 'vera:x.org', 'gleb:z.org'].map((userId) => new Correspondent(userId));
  const feed = new Feed();
  const disk: Disk = { state: await login(peers), texts: new Set() };
  const sent: string[] = [];
  const faults: string[] = [];
  const write = (): void => {
    const envelope = sent.length < BACKLOG + LIVE && peers[random(peers.length)]?.write();
    if (!envelope) return;
    sent.push(`${envelope.from} ${envelope.msgId}`);
    feed.add(envelope);
  };
  for (let i = 0; i < BACKLOG; i++) write();

  /** Runs until the given number of steps has passed, or until everything is stored. */
  async function live(steps: number): Promise<void> {
    const client = TarveskClient.fromState(JSON.parse(JSON.stringify(disk.state)));
    const stored = client.ackSeq ?? 0;
    const memory = new Set<string>();
    let left = steps;
    const isAlive = (): boolean => left > 0;
    /** A killed host never comes back from a write. */
    const step = async (): Promise<void> => {
      for (let turns = random(4); turns >= 0; turns--) await setImmediate();
      left -= random(100);
      if (!isAlive()) await new Promise(() => {});
    };

    client.commitMinIntervalMs = 0;
    client.commitDelayMs = 1;
    client.persistHook = {
      async saveMessages() {
        const batch = [...memory];
        await step();
        for (const text of batch) disk.texts.add(text);
        await step();
      },
      async saveState() {
        const state = JSON.parse(JSON.stringify(client.serializeState()));
        await step();
        disk.state = state;
        await step();
      },
    };
    client._post = async (path, body) => {
      if (!path.endsWith('/ack') || !isAlive()) return {};
      const { seq } = body as { seq: number };
      // Positions are even and without gaps here.
      const lost = sent.slice(feed.ack / 2, seq / 2).find((text) => !disk.texts.has(text));
      if (lost) faults.push(`${lost} was acknowledged before it was stored`);
      feed.ack = Math.max(feed.ack, seq);
      return {};
    };
    client.link.onEvent = (event) => {
      if (!isAlive()) return null;
      const text = textOf(event);
      if (memory.has(text)) faults.push(`${text} came twice`);
      if ((event.seq ?? 0) <= stored) faults.push(`${text} came again although the state knew it as stored`);
      memory.add(text);
      left--;
      if (random(100) === 0) write();
      return random(2) ? null : setImmediate();
    };

    // A quiet peer may end the catch-up window early, and with it the budget for the first frames.
    if (random(2)) client.delivery.markConnecting = client.delivery.endCatchUp;
    feed.connect(client);
    let turns = 0;
    while (
      isAlive() &&
      faults.length === 0 &&
      (disk.texts.size < BACKLOG + LIVE || client.delivery.commits.pending)
    ) {
      assert.ok(turns++ < MAX_TURNS, 'the delivery stands still');
      if (random(4) === 0) write();
      // Now and then the inbox is polled, or the host goes to the background.
      if (random(20) === 0) void client.delivery.drain();
      if (random(20) === 0) void client.commit({ force: true });
      t.mock.timers.tick(1);
      await setImmediate();
    }
    left = 0;
    feed.disconnect();
  }

  try {
    for (let kill = 0; kill < KILLS; kill++) await live(1 + random(900));
    await live(Number.POSITIVE_INFINITY);
    assert.deepEqual(faults, []);
    assert.equal([...disk.texts].join(), sent.join());
  } catch (error) {
    console.error(`SEED=${seed}`);
    throw error;
  }
});
