/*
 * Tries out how events leave for users of other homeservers, with functions in place of the
 * network. `tell` hands an event over and sending goes on in later turns, so a test awaits
 * `settled` or `until` before it looks at the outcome. The far server notes each request as pairs
 * of user and event name, which shows order, gathering and parallel sending alike.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { turnOf } from '@tarvesk/service/shared-loop';
import { eventsIn, type FederationPostOptions, type FederationResult } from '../../src/federation/index.ts';
import { type AwayEvent, createAwayEvents } from '../../src/room-ops/away-events.ts';
import { until } from '../federation/homeserver.ts';

const MIB = 2 ** 20;
const EVENT = { payer: ['ann', '!r:near.test'], bytes: MIB, durable: false };
const USERS = Array.from({ length: 50 }, (_, n) => `u${n}:far.test`);

type Told = [userId: string, name: string];

/** `takesNews`: it knows requests for many users. */
function farServer({ takesNews = true, work = async () => void (await nextTurn()) } = {}) {
  const requests: Told[][] = [];
  let [underway, most] = [0, 0];
  async function take(told: Told[]): Promise<void> {
    most = Math.max(most, ++underway);
    await work();
    underway--;
    requests.push(told);
  }
  const { sendAway, settled } = createAwayEvents({
    async federationTell(_domain, news) {
      // `false` says that the server doesn't know such requests, and the sender turns to
      // `federationPost`, one event for one user.
      if (!takesNews) return false;
      const event = eventsIn(news);
      const nameOf = (number: number) => String(event(number).n);
      // Users refer to the events of a request by number, so a user with two numbers gives two
      // pairs.
      await take(
        Object.entries(news.tell).flatMap(([to, numbers]) => numbers.map((n): Told => [to, nameOf(n)])),
      );
      return true;
    },
    async federationPost(_domain, _path, body) {
      const { to, ev } = body as { to: string; ev: { n: string } };
      await take([[to, ev.n]]);
      return { ok: true };
    },
  });
  const tell = (n: string, event: Partial<AwayEvent> = {}, users = USERS, domain = 'far.test') => {
    sendAway(domain, users, { ...EVENT, event: { n }, ...event });
  };
  return {
    tell,
    settled,
    requests,
    mostAtOnce: () => most,
    /** The names of what a user was told, in their order. */
    toldTo: (userId: string) => requests.flat().flatMap(([to, name]) => (to === userId ? name : [])),
  };
}

for (const [what, takesNews] of [
  ['one that takes news for many', true],
  ['an older one', false],
] as const)
  test(`everybody on a far server hears of everything, in its order: ${what}`, async () => {
    const far = farServer({ takesNews });
    // Counted once each, 100 events of 1000 bytes are 100,000 bytes; counted for each of the 50
    // users they would be 5,000,000.
    const names = Array.from({ length: 100 }, (_, n) => `${n}`);
    // Together these would be more than may wait, were each copy counted.
    for (const n of names) far.tell(n, { bytes: 1000 });
    await far.settled();
    for (const userId of USERS) assert.deepEqual(far.toldTo(userId), names);
    // News for many goes one request after another, while single posts may overlap as long as each
    // user's stay in order. The first request may leave with few events; the rest gathers for the
    // second.
    assert.equal(far.mostAtOnce() > 1, !takesNews);
    assert.ok(!takesNews || far.requests.length <= 2, `${far.requests.length} requests`);
    far.tell('later');
    await far.settled();
    assert.equal(far.toldTo('u1:far.test').at(-1), 'later');
  });

test('an event that can’t be sent keeps no later one from anybody', async () => {
  let isBroken = true;
  const far = farServer({
    async work() {
      const wasBroken = isBroken;
      isBroken = false;
      if (wasBroken) throw new Error('disk');
    },
  });
  far.tell('lost');
  far.tell('next');
  await far.settled();
  assert.deepEqual(far.toldTo('u49:far.test'), ['next']);
});

test('a room with people on a thousand servers leaves time to others', async () => {
  const far = farServer({
    async work() {
      // Busy waiting holds the thread as real work would: 1000 requests take at least 100 ms.
      for (const end = performance.now() + 0.1; performance.now() < end; );
    },
  });
  const told = () => far.requests.length;
  for (let n = 0; n < 1000; n++) far.tell('post', {}, [`u:s${n}.test`], `s${n}.test`);
  // Another owner asks for a turn while the posts are going out, and must get it before 100 of
  // them are through.
  await turnOf(['ann:near.test']);
  assert.ok(told() < 100, `${told()} came first`);
  await until(() => told() === 1000);
});

test('telling people on an older server one by one holds up nobody here', async () => {
  const far = farServer({
    takesNews: false,
    async work() {
      for (const end = performance.now() + 1; performance.now() < end; );
    },
  });
  // Whose turn it is goes by the time that each owner has had, also in other tests.
  far.tell('post', { payer: ['bob', '!r:near.test'] });
  let most = 0;
  for (let told = 0; told < USERS.length; ) {
    await nextTurn();
    // Counts what went out between two looks: of 50 posts that block for 1 ms each, fewer than 10
    // may go before others get to run.
    most = Math.max(most, far.requests.length - told);
    told = far.requests.length;
  }
  assert.ok(most < 10, `${most} in one turn`);
});

test('a post waits for the last view of a room that keeps changing, not for those before it', async () => {
  const far = farServer();
  // A waiting event gives way to a newer one with the same `stateOf`. An early view may already
  // have left, hence the look at the last three alone.
  for (let n = 0; n < 100; n++) far.tell(`view ${n}`, { stateOf: 'room' });
  far.tell('other', { stateOf: 'other room' });
  far.tell('post');
  await far.settled();
  for (const userId of USERS) assert.deepEqual(far.toldTo(userId).slice(-3), ['view 99', 'other', 'post']);
  assert.ok(far.requests.length < 10, `${far.requests.length} requests`);
});

test('a post waits for no crowd of members who each ask somebody else for the key', async () => {
  const far = farServer();
  // Each request has a single reader, so they can go side by side; the post is for all and still
  // has to come second for each.
  for (const userId of USERS) far.tell('request', { bytes: 100, durable: true }, [userId]);
  far.tell('post');
  await far.settled();
  assert.ok(far.mostAtOnce() > 5, `${far.mostAtOnce()} at once`);
  for (const userId of USERS) assert.deepEqual(far.toldTo(userId), ['request', 'post']);
});

test('a silent server costs a bounded part of the outbox, and still gets what must arrive', async () => {
  const options: FederationPostOptions[] = [];
  let answer: FederationResult = { ok: false, queued: true };
  const { sendAway: send } = createAwayEvents({
    federationTell: async () => false,
    async federationPost(_domain, _path, _body, given = {}) {
      options.push(given);
      // Plays a silent server: a post with `queue` is kept for later, one without it is lost. Once
      // `answer` is ok, both arrive.
      return given.queue || answer.ok ? answer : { ok: false };
    },
  });
  const queued = async (count: number, durable = false) => {
    options.length = 0;
    for (let n = 0; n < count; n++) {
      const event = { n, text: 'x'.repeat(MIB) };
      send('far.test', ['u:far.test'], { ...EVENT, event, durable });
    }
    await until(() => options.length === count);
    return options.filter(({ queue }) => queue).length;
  };
  // Of 30 events of 1 MiB fewer than 20 may ask for the outbox, and then 3 more get no place,
  // though a durable one still does. After a post has got through, ordinary ones may ask again.
  assert.ok((await queued(30)) < 20);
  assert.equal(await queued(3), 0);
  assert.equal(await queued(1, true), 1);
  answer = { ok: true };
  await queued(1);
  assert.equal(await queued(1), 1);
});

test('short texts for very many people on a slow server take no more room than long ones', async () => {
  const far = farServer();
  // The ids alone come to about 739,000 characters per event, against 100 bytes of text, so the
  // readers have to count towards the limit. Many events are dropped, but the last one stays.
  const readers = Array.from({ length: 50_000 }, (_, n) => `u${n}:far.test`);
  for (let n = 0; n < 100; n++) far.tell(`${n}`, { bytes: 100 }, readers);
  await far.settled();
  const names = far.toldTo('u0:far.test');
  assert.ok(names.length < 30, `${names.length} were held`);
  assert.equal(names.at(-1), '99');
});

// Whose turn it is goes by the time that each owner has had, also in other tests.
for (const [who, quiet, busy] of [
  ['a busy room', ['kim', 'quiet'], () => ['kim', 'busy']],
  ['somebody with many rooms', ['lea', 'quiet'], (n: number) => ['eve', `busy ${n}`]],
] as const)
  test(`${who} keeps the post of another one neither waiting nor out`, async () => {
    const far = farServer();
    // More than may wait.
    for (let n = 0; n < 40; n++) far.tell('busy', { payer: busy(n) });
    far.tell('quiet', { payer: quiet });
    await far.settled();
    // The 40 events before it come to 40 MiB. A dropped event would give -1, so the check covers
    // both being left out and coming late.
    const place = far.requests.findIndex((told) => told.some(([, name]) => name === 'quiet'));
    assert.ok(place >= 0 && place < 30, `request ${place}`);
  });
