/**
 * Random lives of an app: opened, killed, without a line, with rooms on homeservers that are slow, silent or failing for a while.
 * In the end it has everything, whatever has crossed, also without the look that real apps take every five minutes.
 * `LIVES=2000` plays more of them, `LIFE=17` only that one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ClientEvent, type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { type Fields, homeOf, textsOf } from '@tarvesk/wire';
import { seededDice } from '../../../../tests/random.ts';
import { newConnection } from '../src/client/realtime/connection.ts';
import { person } from './support/people.ts';
import { refused } from './support/post-office.ts';
import { pass, pause, takeTheClock } from './support/virtual-time.ts';

/**
 * The own homeserver of the app. `reach` returns at once for it and `tell` does not wait on it, so
 * a mode drawn for it has no effect.
 */
const HERE = homeOf('reader:x.org');
/**
 * 'good' stands twice, so a draw gives it in two cases of five and each other mode in one.
 */
const MODES = ['good', 'good', 'slow', 'silent', 'failing'] as const;
/**
 * The most posts that one journal answer holds. A burst of 30 posts therefore takes at least eight
 * requests, which lets other acts fall between the pages.
 */
const PAGE = 4;

interface Home {
  readonly name: string;
  mode: (typeof MODES)[number];
  /** Ends when it has told all that it had to tell. */
  telling: Promise<void>;
}
/**
 * `rseq` counts from 1 without gaps and posts are never removed, so a post stands at index `rseq -
 * 1` and `posts.length` is the head of the room.
 */
interface Post {
  readonly rseq: number;
  readonly msgId: string;
  readonly at: number;
  editedAt?: number;
}
interface Room {
  readonly id: string;
  readonly home: Home;
  readonly posts: Post[];
  editedAt: number;
}
/**
 * `isOpen` decides whether a queued write still reaches the host, and `isOnline` whether an event
 * of the live link arrives. Both belong to one opened app, not to the life.
 */
interface App {
  readonly client: TarveskClient;
  isOpen: boolean;
  isOnline: boolean;
}

/** Gives what is wrong in the end, and the posts that the host lacks. */
async function live(seed: number): Promise<string[]> {
  takeTheClock();
  // All draws in this function come from one seeded row, so one draw more, or in another place,
  // changes what every seed plays from there on.
  const { chance, between, oneOf } = seededDice(seed);
  const homes = Array.from({ length: between(2, 8) }, (_, n): Home => {
    return { name: n === 0 ? HERE : `${n}.org`, mode: 'good', telling: Promise.resolve() };
  });
  const rooms = homes.flatMap((home) =>
    Array.from({ length: between(1, 4) }, (_, n): Room => {
      return { id: `!${n}:${home.name}`, home, posts: [], editedAt: 0 };
    }),
  );
  /** What the host has stored: its texts with the times of their edits, and the client's state. */
  const texts = new Map<string, number>();
  let state: ClientState | undefined;
  const faults: string[] = [];
  let hasLine = true;
  let app: App | undefined;

  // A request that starts without a line fails even if the line returns: it waits up to 30 seconds
  // for it, then a little longer, and throws. So an old failure can land in the middle of a newer
  // connection.
  async function overTheLine(): Promise<void> {
    await pause(between(20, 200));
    if (hasLine) return;
    for (let waited = 0; waited < 30_000 && !hasLine; waited += 500) await pause(500);
    // Often when the next connect has begun.
    await pause(between(100, 4000));
    throw refused(0);
  }
  // The mode is read when the request starts, and a change during the pause does not touch it. A
  // silent homeserver costs ten seconds before it refuses, a slow one answers late, and a failing
  // one refuses six times in ten.
  async function reach({ name, mode }: Home): Promise<void> {
    if (name === HERE) return;
    await pause(mode === 'silent' ? 10_000 : mode === 'slow' ? between(2000, 9000) : between(20, 200));
    if (mode === 'silent' || (mode === 'failing' && chance() < 0.6)) throw refused(504);
  }
  // The answer is taken between two crossings of the line. It can be out of date when it arrives,
  // or be lost on the way back though the homeserver has given it.
  async function ask<Answer>(roomId: string, answer: (room: Room) => Answer): Promise<Answer> {
    const room = rooms.find(({ id }) => id === roomId) as Room;
    await overTheLine();
    await reach(room.home);
    const found = answer(room);
    await overTheLine();
    return found;
  }
  async function marks({ roomIds, all }: Fields): Promise<Fields> {
    await overTheLine();
    const asked = rooms.filter(({ id }) => all || textsOf(roomIds).includes(id));
    // Each homeserver is asked once for all its rooms, and a refusal becomes an empty list instead
    // of failing the whole. The rooms it leaves out end up in `silent`. The four numbers follow
    // the order of `roomMarks` in `open`: head, changedAt, editedAt, first.
    const answers = await Promise.all(
      [...Map.groupBy(asked, ({ home }) => home)].map(([home, there]) =>
        reach(home).then(
          () => there.map(({ id, posts, editedAt }) => [id, [posts.length, 1, editedAt, 1]] as const),
          () => [],
        ),
      ),
    );
    const found = Object.fromEntries(answers.flat());
    return { rooms: found, silent: asked.flatMap(({ id }) => (id in found ? [] : [id])) };
  }
  // The post is spread at the time of the call, so an event on its way keeps the form it had then,
  // and a later edit travels only in its own event.
  const eventOf = ({ id }: Room, post: Post) =>
    ({ kind: 'text', from: `ann:${HERE}`, roomId: id, text: '', ...post }) as ClientEvent;

  async function open(): Promise<void> {
    const client = state ? TarveskClient.fromState(structuredClone(state)) : await person('reader');
    const opened: App = { client, isOpen: true, isOnline: false };
    app = opened;
    let written: Promise<unknown> = Promise.resolve();
    /** One after the other. */
    const store = (write: () => void): Promise<void> => {
      // The check comes after the pause, so closing the app also loses a write that has begun.
      // Such a write never settles, and what is queued behind it never runs, as in a process that
      // was killed.
      const writing = written.then(async () => {
        await pause(between(1, 60));
        if (opened.isOpen) write();
        else await new Promise(() => {});
      });
      written = writing;
      return writing;
    };
    if (!state)
      client.roomMarks = new Map(
        rooms.map(({ id }) => [id, { head: 0, changedAt: 1, editedAt: 0, first: 1 }]),
      );
    // The state is copied at the call but stored in its turn. Texts that were queued before it are
    // on the host first, so a kill between the two leaves a text without its state, not the
    // reverse.
    client.persistHook = () => {
      const now = structuredClone(client.serializeState());
      return store(() => {
        state = now;
      });
    };
    client._post = (path, body: Fields) =>
      path.endsWith('channel/heads') ? marks(body) : overTheLine().then(() => ({}));
    client.getRoom = (roomId) => ask(roomId, ({ id }) => ({ id, type: 'group', changedAt: 1 }) as never);
    // Since `rseq` starts at 1, cutting off `afterR` posts leaves those after it. With 10 posts
    // and `afterR` 4 the answer holds 5 to 8, and `more` is true because six were left and four
    // fit.
    client.getJournal = (roomId, { afterR, limit = PAGE } = {}) =>
      ask(roomId, (room) => {
        const later = room.posts.slice(afterR ?? 0);
        const posts = later.slice(0, Math.min(limit, PAGE)).map((post) => eventOf(room, post));
        return { posts, more: later.length > posts.length, headR: room.posts.length, minR: 1 } as never;
      });
    // Selects by the time of writing, not of the edit. The clone keeps an edit made during the way
    // back out of this answer.
    client.getJournalIds = (roomId, { sinceAt = 0 } = {}) =>
      ask(roomId, ({ posts }) => {
        const items = structuredClone(posts.filter(({ at }) => at >= sinceAt));
        return { items, more: false, headR: posts.length, minR: 1 } as never;
      });
    // No act removes anybody from a room, so a 'kicked' is always a fault. The returned promise
    // settles when the text is stored, and the last write for an id wins, so an old form stored
    // after a newer one shows in the end.
    client.link.onEvent = ({ kind, msgId, roomId, editedAt }) => {
      if (kind === 'kicked') faults.push(`${roomId} is gone`);
      return msgId ? store(() => texts.set(msgId, editedAt ?? 0)) : undefined;
    };
    client.link.visit = newConnection();
    connect(opened);
  }
  // Ends the former connection, then looks without the link every 1.5 seconds until this one is
  // online. If the line is missing when its turn comes, it starts over with a new connection after
  // 1 to 8 seconds.
  function connect(opened: App): void {
    const { client } = opened;
    client.link.connection.end();
    const connection = newConnection();
    client.link.connection = connection;
    client.delivery.unhandled.repeat();
    opened.isOnline = false;
    connection.repeat(1500, () => !opened.isOnline && client.rooms.lookWithoutLink());
    connection.after(between(50, 800), () => {
      if (!hasLine) return connection.after(between(1000, 8000), () => connect(opened));
      opened.isOnline = true;
      return client.rooms.connected();
    });
  }
  // `state` and `texts` outlive the app, and the next `open` starts from them. Only what was still
  // queued is lost.
  function close(): void {
    if (!app) return;
    app.isOpen = false;
    app.client.disconnectRealtime();
    app = undefined;
  }
  function setLine(isThere: boolean): void {
    hasLine = isThere;
    if (!app) return;
    if (hasLine) connect(app);
    else app.isOnline = false;
  }
  /** Once, over the live link, after what the homeserver has told before. */
  function tell(home: Home, show: (client: TarveskClient) => void): void {
    home.telling = home.telling.then(async () => {
      // Later events of this homeserver are chained behind this one, so its silence holds them all
      // back and their order stays.
      while (home.mode === 'silent' && home.name !== HERE) await pause(1000);
      await pause(between(5, 100));
      // Looks at the app of this moment, not of the time of writing. An event that finds it closed
      // or offline is dropped for good, and the app has to find the post or edit by asking.
      if (app?.isOnline) show(app.client);
    });
  }
  function write(room: Room): void {
    const rseq = room.posts.length + 1;
    const post = { rseq, msgId: `${room.id} ${rseq}`, at: Date.now() };
    room.posts.push(post);
    const event = eventOf(room, post);
    tell(room.home, (client) => client.rooms.showPost(event));
  }
  function edit(room: Room, post: Post): void {
    room.editedAt = post.editedAt = Date.now();
    const event = eventOf(room, post);
    tell(room.home, (client) => client.rooms.showEdit(event));
  }

  // The weights add up to 100, so they read as percentages: half of the acts write one post, and 4
  // in 100 write a burst into the first room.
  const acts: [number, () => unknown][] = [
    [50, () => write(oneOf(rooms))],
    [4, () => Array.from({ length: between(5, 30) }, () => write(rooms[0] as Room))],
    [10, () => [oneOf(rooms)].map((room) => room.posts.length > 0 && edit(room, oneOf(room.posts)))],
    [12, () => Object.assign(oneOf(homes), { mode: oneOf(MODES) })],
    [12, () => setLine(!hasLine)],
    [4, () => app && hasLine && connect(app)],
    [8, () => (app ? close() : open())],
  ];
  const all = acts.flatMap(([often, act]) => Array.from({ length: often }, () => act));
  await open();
  for (let n = between(20, 150); n > 0; n--) {
    await pass(oneOf([5, 50, 300, 1000, 4000, 15_000]));
    await oneOf(all)();
  }
  // The trouble ends before the last wait, so that whatever is still missing afterwards is a fault
  // of the client and not of the conditions.
  for (const home of homes) home.mode = 'good';
  if (!app) await open();
  if (!hasLine) setLine(true);
  await pass(20 * 60_000);
  close();
  // A missing text gives undefined and an outdated one an older time. Both differ from the
  // expected time, which is 0 for a post without edits.
  for (const { msgId, editedAt = 0 } of rooms.flatMap(({ posts }) => posts))
    if (texts.get(msgId) !== editedAt) faults.push(msgId);
  return faults;
}

test('whatever crosses, the app has every post and its last form in the end', async () => {
  // Without `LIFE` this is NaN, which counts as false, so seeds 1 to 130 are played. A failure
  // names its seed.
  const only = Number(process.env.LIFE);
  const lives = only ? [only] : Array.from({ length: Number(process.env.LIVES ?? 130) }, (_, n) => n + 1);
  for (const seed of lives) assert.deepEqual(await live(seed), [], `life ${seed}`);
});
