/** Posts to rooms with many members, with a short and a long journal, and the time for its newest page. */
import type { Store } from '@tarvesk/server';
import { type BenchRow, beside, inTurn, millisecondsOf } from '../row.ts';
import { HttpLine } from './http-line.ts';
import { pairUp, putLoad } from './load.ts';
import { openSockets } from './open-sockets.ts';
import {
  addGroup,
  addUsers,
  type Program,
  ROOM,
  startHomeserver,
  temporaryFolder,
  type User,
  withStore,
} from './process.ts';

const MEMBERS = 1000;
const MANY_MEMBERS = 10_000;
const CONNECTED = 100;
const WRITERS = 50;
const FEW_POSTS = 1000;
const MANY_POSTS = 1_000_000;
const ROUNDS = 5;
const SECONDS = 2;
const WARM_UP_SECONDS = 0.5;
const PAGES = 200;
/** The ciphertext of a short text, as the client library pads and encodes it. */
const TEXT = 'c'.repeat(700);

interface Room {
  readonly program: Program;
  readonly users: readonly User[];
}

/** Writes posts straight into the store. By the server's own operations a million would take minutes. */
function addPosts(store: Store, from: string, count: number): void {
  store._tx(() => {
    for (let post = 0; post < count; post++) {
      store.appendChannelPost(ROOM, {
        msgId: `old-${post}`,
        from,
        epoch: 1,
        ct: 'c'.repeat(150),
        nonce: 'n',
      });
    }
  });
}

/**
 * Fills the store before the homeserver starts on the same folder. The first user is the author of
 * all old posts.
 */
async function startRoom(posts: number, members = MEMBERS): Promise<Room> {
  const folder = temporaryFolder();
  const users = withStore(folder, (store) => {
    const added = addUsers(store, members);
    addGroup(store, added);
    addPosts(store, added[0]?.userId ?? '', posts);
    return added;
  });
  return { program: await startHomeserver(folder), users };
}

/**
 * Shared by all rooms and never reset. It goes into each `msgId`, so that a writer's first post in
 * a later round doesn't repeat an id already in that journal.
 */
let rounds = 0;

/**
 * Measures answered posts a second. The first 50 users write, each waiting for its answer before
 * the next post, so at most 50 posts are under way at once. The last 100 users only hold sockets
 * open; with 1,000 members or more the two groups don't overlap.
 */
async function postRate({ program: { port }, users }: Room): Promise<number> {
  const listeners = await openSockets(
    port,
    users.slice(-CONNECTED).map(({ token }) => `/_tarvesk/ws?token=${token}&device=bench`),
  );
  const lines = await Promise.all(users.slice(0, WRITERS).map(({ token }) => HttpLine.open(port, token)));
  const round = rounds++;
  const start = performance.now();
  // Answers count from 500 ms after the start, and writers begin no new post after 2,500 ms, which
  // leaves the 2 seconds that the total is divided by.
  const counted = start + WARM_UP_SECONDS * 1000;
  const end = counted + SECONDS * 1000;
  let answered = 0;
  await Promise.all(
    lines.map(async (line, writer) => {
      for (let post = 0; performance.now() < end; post++) {
        const body = {
          roomId: ROOM,
          msgId: `${round}-${writer}-${post}`,
          epoch: 1,
          ct: TEXT,
          nonce: 'n'.repeat(48),
        };
        await line.post('/_tarvesk/client/v1/rooms/channel/post', JSON.stringify(body));
        // The time of the answer decides, not that of the sending: a post sent at 480 ms and
        // answered at 520 ms counts.
        if (performance.now() > counted) answered++;
      }
    }),
  );
  for (const open of [listeners, ...lines]) open.close();
  return answered / SECONDS;
}

/**
 * Takes the same writers, text and times as `postRate`, so that the two rates can be compared.
 */
async function directRate({ program: { port }, users }: Room): Promise<number> {
  const pairs = pairUp(users.slice(0, WRITERS), users.slice(WRITERS));
  const load = { port, pairs, seconds: SECONDS, warmUpSeconds: WARM_UP_SECONDS, text: TEXT };
  return (await putLoad(load)).received / SECONDS;
}

/** Time for the page that a client reads when its user opens the room. */
const pageTime = ({ program: { port }, users }: Room): Promise<number> =>
  millisecondsOf(async () => {
    const url = `http://127.0.0.1:${port}/_tarvesk/client/v1/rooms/channel/history?r=1&roomId=${encodeURIComponent(ROOM)}`;
    const answer = await fetch(url, { headers: { authorization: `Bearer ${users[0]?.token}` } });
    // Reading the body belongs to the measured time, since `fetch` resolves as soon as the headers
    // are there.
    await answer.arrayBuffer();
  });

export async function run(): Promise<BenchRow[]> {
  const small = await startRoom(FEW_POSTS);
  const large = await startRoom(MANY_POSTS);
  const crowded = await startRoom(FEW_POSTS, MANY_MEMBERS);
  // Pages are timed before any posting, because `postRate` adds to the journals and the small one
  // would no longer hold 1,000 posts.
  const pages = await inTurn(PAGES, { small: () => pageTime(small), large: () => pageTime(large) });
  const rates = await inTurn(ROUNDS, {
    direct: () => directRate(small),
    small: () => postRate(small),
    large: () => postRate(large),
    crowded: () => postRate(crowded),
  });
  const direct = 'posts to 1,000 members, 100 connected, beside direct messages';
  const page = 'newest page of 1,000,000 posts, beside that of 1,000';
  // `rates.small` is the figure of the first row and the floor of the next two.
  return [
    beside(direct, '/s', rates.small, rates.direct),
    beside('the same with 1,000,000 posts in the journal', '/s', rates.large, rates.small, '>= 0.9'),
    beside('the same to 10,000 members, 100 connected', '/s', rates.crowded, rates.small, '>= 0.8'),
    beside(page, 'ms', pages.large, pages.small, '<= 1.2'),
  ];
}
