/** A room's journal under random changes: whoever may read it misses no post, and nobody else can open one. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ClientEvent } from '@tarvesk/client/inside';
import type { ClientDevice } from './client-device.ts';
import { eventually, type Json } from './homeserver-process.ts';
import { seededRandom } from './random.ts';
import { homeservers } from './two-homeservers.ts';

const STEPS = 40;
const PAGE = 7;

/** Waits until the new device has stored its state, as apps do after a sign-in. */
async function signedIn(start: Promise<ClientDevice>): Promise<ClientDevice> {
  const device = await start;
  device.client.delivery.track({});
  await device.client.commit({ force: true });
  return device;
}

interface Person {
  readonly userId: string;
  readonly devices: ClientDevice[];
  isInside: boolean;
  isRanked: boolean;
  /**
   * How many posts there were when the person was shut out of the main chat and of the closed section. Null: that one is open
   * to the person.
   */
  shutOut: { main: number | null; closed: number | null };
}

interface Post {
  readonly id: string;
  readonly isClosed: boolean;
}

const shownAs = (event: ClientEvent): string | null => {
  if (event.kind === 'gk-hidden') return null;
  return event.error ? `${event.msgId}: ${event.error}` : (event.msgId ?? '?');
};

async function readWhole({ client }: ClientDevice, roomId: string): Promise<string[]> {
  const read: string[] = [];
  for (let afterR = 0; ; ) {
    const { posts, more } = await client.getJournal(roomId, { afterR, limit: PAGE });
    read.push(...posts.map(shownAs).filter((text) => text !== null));
    afterR = posts.at(-1)?.rseq ?? afterR;
    if (!more) return read;
  }
}

/** `rank` is the role from which on people read the closed section. In a channel only they can write. */
const KINDS = {
  group: { rank: 'moderator', onlyRankWrites: false },
  channel: { rank: 'admin', onlyRankWrites: true },
} as const;

for (const [kind, { rank, onlyRankWrites }] of Object.entries(KINDS))
  test(`a ${kind} of many devices through joins, removals, changed roles and restarts`, async (t) => {
    const seed = Number(process.env.SEED) || Date.now();
    t.diagnostic(`SEED=${seed}`);
    const random = seededRandom(seed);
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;

    const { one, two } = await homeservers(t);
    const person = async (home: typeof one, userId: string): Promise<Person> => ({
      userId,
      devices: [await signedIn(home.device(userId, 'phone'))],
      isInside: false,
      isRanked: false,
      shutOut: { main: 0, closed: 0 },
    });
    const owner = await person(one, 'owner:one.test');
    const guests = await Promise.all([
      person(one, 'ann:one.test'),
      person(two, 'bob:two.test'),
      person(two, 'cid:two.test'),
    ]);
    const people = [owner, ...guests];
    const phoneOf = ({ devices }: Person) => (devices[0] as ClientDevice).client;
    const manager = phoneOf(owner);

    const { id: room } =
      kind === 'group'
        ? await manager.createGroup('Жизнь', { gk: true })
        : await manager.createChannel('Жизнь');
    await manager.setSectionsOn(room, true);
    const rule = { minRole: rank };
    const section = String((await manager.secCreate(room, { name: 'Совет', rule })).id);
    Object.assign(owner, { isInside: true, isRanked: true, shutOut: { main: null, closed: null } });
    const posts: Post[] = [];

    function note(who: Person, isInside: boolean, isRanked: boolean): void {
      const { main, closed } = who.shutOut;
      who.shutOut = {
        main: isInside ? null : (main ?? posts.length),
        closed: isInside && isRanked ? null : (closed ?? posts.length),
      };
      Object.assign(who, { isInside, isRanked });
    }

    const changes: (() => Promise<void>)[] = [
      async function joins() {
        const who = pick(guests);
        if (who.isInside) return;
        const inviters = people.filter(({ isInside, isRanked }) => isInside && (isRanked || !onlyRankWrites));
        await phoneOf(pick(inviters)).invite(room, who.userId);
        note(who, true, false);
      },
      async function goes() {
        const who = pick(guests);
        if (!who.isInside) return;
        if (kind === 'channel') {
          // Only a ban changes a channel's key.
          await manager.banMember(room, who.userId);
          await manager.unbanMember(room, who.userId);
        } else if (random() < 0.5) await phoneOf(who).leave(room);
        else await manager.kickMember(room, who.userId);
        note(who, false, false);
      },
      async function changesRole() {
        const who = pick(guests);
        if (!who.isInside) return;
        await manager.setRoomRole(room, who.userId, who.isRanked ? 'member' : rank);
        note(who, true, !who.isRanked);
      },
      async function opensOrCloses() {
        const privacy = random() < 0.5 ? 'public' : 'private';
        if (kind === 'channel') await manager.setRoomSettings(room, { privacy });
      },
      async function restarts() {
        const device = pick(pick(guests).devices);
        device.kill();
        await device.restart();
      },
      async function getsSecondDevice() {
        const who = pick(guests);
        if (who.devices.length > 1) return;
        const home = who.userId.endsWith('one.test') ? one : two;
        who.devices.push(await signedIn(home.device(who.userId, 'tablet', { isFirst: false })));
      },
    ];

    async function write(who: Person, step: number): Promise<void> {
      const isClosed = who.isRanked && random() < 0.5;
      const id = `${step} ${who.userId}`;
      const { client } = pick(who.devices);
      const options = { sec: isClosed ? section : null };
      // Posts as apps do: the same message again, until the room has taken it.
      await eventually(
        () => client.sendRoomWithId(room, id, id, null, options).catch(() => null),
        (result) => result,
      );
      posts.push({ id, isClosed });
    }

    for (let step = 0; step < STEPS; step++) {
      await pick(changes)();
      const writers = people.filter(
        ({ isInside, isRanked }) => isInside && (isRanked || !onlyRankWrites) && random() < 0.6,
      );
      await Promise.all(writers.map((who) => write(who, step)));
    }

    for (const { userId, devices, isInside, isRanked } of people) {
      const expected = posts.filter(({ isClosed }) => isRanked || !isClosed).map(({ id }) => id);
      for (const device of isInside ? devices : []) {
        const read = await eventually(
          () => readWhole(device, room),
          (ids) => ids.toSorted().join() === expected.toSorted().join(),
        );
        assert.equal(read.length, expected.length, userId);
        // Each post that came over the live link was shown once. A post may also come before its key, and is then shown later.
        const ofRoom = device.eventsSinceStart.filter(({ roomId }) => roomId === room);
        const live = ofRoom.filter((event) => event.rseq && !event.error);
        const twice = live.filter(({ rseq }, n) => live.findIndex((event) => event.rseq === rseq) !== n);
        assert.deepEqual(twice.map(shownAs), [], userId);
      }
    }

    const query = new URLSearchParams({ roomId: room, r: '1', limit: '1000' });
    const stored = (await manager._get(`/_tarvesk/client/v1/rooms/channel/history?${query}`)).posts as Json[];
    const recordOf = new Map(stored.map((record) => [String(record.msgId), record]));
    assert.equal(recordOf.size, posts.length);
    let refused = 0;
    for (const { userId, devices, shutOut } of people) {
      for (const [n, { id, isClosed }] of posts.entries()) {
        const since = isClosed ? shutOut.closed : shutOut.main;
        if (since === null || n < since) continue;
        for (const { client } of devices) {
          // Even if the homeserver gave these people a sealed post, they could not open it.
          const opened = await client.rooms.openPost(room, recordOf.get(id));
          assert.ok(opened.error, `${userId} opens ${id}`);
          refused++;
        }
      }
    }
    t.diagnostic(`${posts.length} posts; ${refused} times a device could not open what it may not read`);
  });
