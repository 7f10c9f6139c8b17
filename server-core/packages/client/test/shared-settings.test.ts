/** Devices of one account that change the same settings while requests get lost: in the end all have the same. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TarveskClient } from '@tarvesk/client/inside';
import { seededRandom } from '../../../../tests/random.ts';
import { pass } from './support/clock.ts';
import { PostOffice, refused } from './support/post-office.ts';

const ANNA = 'anna:x.org';
const BORIS = 'boris:y.org';

/** What a host keeps: the last it was told, or did itself. */
type Host = Map<string, unknown>;

/**
 * Each name is also the kind of the event that the other devices receive, so a change made here
 * and one read from the mail land under the same key.
 */
const CHANGES: readonly [string, (c: TarveskClient, value: string) => Promise<unknown>][] = [
  ['alias', (c, value) => c.setContactAlias(BORIS, value)],
  ['draft', (c, value) => c.syncDraft(BORIS, value)],
  ['fav-move', (c, value) => c.moveFav('m1', value)],
  ['chat-bg', (c, value) => c.setChatBg('global', { type: 'preset', id: value })],
  ['pin', (c, value) => c.pinDirect(BORIS, 'm1', { from: value })],
];

for (const seed of [1, 2, 3, 4, 5, 6]) {
  test(`a life with lost requests, ${seed}`, async (t) => {
    // One source drives the clock offsets, the losses, the choices and the pauses.
    const random = seededRandom(seed);
    const office = new PostOffice();
    await office.device(BORIS);
    const hosts = new Map<TarveskClient, Host>();
    for (const deviceId of ['phone', 'tablet', 'laptop']) {
      const client = await office.device(ANNA, { deviceId });
      // Gives each clock an error of up to 50 seconds either way, so two devices can disagree by
      // almost 100 seconds about which change came last.
      const ahead = (random() - 0.5) * 100_000;
      client.nowMs = () => Date.now() + ahead;
      hosts.set(client, new Map());
    }
    t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
    office.intercept = (path) => {
      // About one send in eight is refused. Other requests pass and draw no random number.
      if (path === 'send' && random() < 0.12) throw refused();
      return undefined;
    };
    const read = (client: TarveskClient, host: Host) => {
      for (const event of office.read(client)) {
        if (event.kind === 'alias') host.set(event.kind, event.name);
        if (event.kind === 'draft') host.set(event.kind, event.text);
        if (event.kind === 'fav-move') host.set(event.kind, event.folderId);
        if (event.kind === 'pin') host.set(event.kind, event.author);
        // Object turns a missing background into an empty object, so a removed one is kept as
        // undefined and doesn't throw.
        if (event.kind === 'chat-bg') host.set(event.kind, Reflect.get(Object(event.bg), 'id'));
      }
    };
    const clients = [...hosts];
    for (let step = 0; step < 60; step++) {
      const [client, host] = clients[Math.floor(random() * clients.length)] ?? assert.fail();
      const [kind, change] = CHANGES[Math.floor(random() * CHANGES.length)] ?? assert.fail();
      // In about half the steps the device changes a setting without having read its mail, which
      // makes competing changes.
      if (random() < 0.5) read(client, host);
      // Set by hand, as a host knows what it did itself. A later event from another device may
      // replace it.
      host.set(kind, `v${step}`);
      await change(client, `v${step}`);
      await pass(t, random() * 3000);
    }
    // Leaves a minute for refused sends to be repeated. Losses still happen meanwhile.
    await pass(t, 60_000);
    for (const [client, host] of clients) read(client, host);
    const [first, ...others] = clients.map(([, host]) => Object.fromEntries([...host].sort()));
    // A setting that never reached one device would be missing from its object and fail here as
    // well.
    for (const other of others) assert.deepEqual(other, first);
  });
}
