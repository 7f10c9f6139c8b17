/** Rooms: posts to many members, whatever the length of the journal, and its newest page. */
import type { Store } from '@tarvesk/server';
import { type BenchRow, median } from '../row.ts';
import { HttpLine } from './http-line.ts';
import { putLoad } from './load.ts';
import { openSockets } from './open-sockets.ts';
import {
  addUsers,
  DOMAIN,
  type Program,
  startHomeserver,
  temporaryFolder,
  type User,
  withStore,
} from './process.ts';

const MEMBERS = 1000;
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
  readonly roomId: string;
  readonly users: readonly User[];
}

/** Written past the server's own operations: a million of them would take minutes. */
function addPosts(store: Store, roomId: string, from: string, count: number): void {
  store._tx(() => {
    for (let post = 0; post < count; post++) {
      store.appendChannelPost(roomId, {
        msgId: `old-${post}`,
        from,
        epoch: 1,
        ct: 'c'.repeat(150),
        nonce: 'n',
      });
    }
  });
}

async function startRoom(folder: string, posts: number): Promise<Room> {
  const roomId = `!0123456789abcdef:${DOMAIN}`;
  const users = withStore(folder, (store) => {
    const added = addUsers(store, MEMBERS);
    const ids = added.map(({ userId }) => userId);
    const owner = ids[0] ?? '';
    store.createRoom({
      id: roomId,
      type: 'group',
      name: 'bench',
      gk: true,
      keyEpoch: 1,
      creator: owner,
      owner,
      admins: [owner],
      members: ids,
      subscribers: [],
      createdAt: 1,
    });
    addPosts(store, roomId, owner, posts);
    return added;
  });
  return {
    program: await startHomeserver(folder),
    roomId,
    users,
  };
}

let rounds = 0;

async function postRate({ program: { port }, roomId, users }: Room): Promise<number> {
  const listeners = await openSockets(
    port,
    users.slice(-CONNECTED).map(({ token }) => `/_tarvesk/ws?token=${token}&device=bench`),
  );
  const lines = await Promise.all(users.slice(0, WRITERS).map(({ token }) => HttpLine.open(port, token)));
  const round = rounds++;
  const start = performance.now();
  const counted = start + WARM_UP_SECONDS * 1000;
  const end = counted + SECONDS * 1000;
  let answered = 0;
  await Promise.all(
    lines.map(async (line, writer) => {
      for (let post = 0; performance.now() < end; post++) {
        const body = {
          roomId,
          msgId: `${round}-${writer}-${post}`,
          epoch: 1,
          ct: TEXT,
          nonce: 'n'.repeat(48),
        };
        await line.post('/_tarvesk/client/v1/rooms/channel/post', JSON.stringify(body));
        if (performance.now() > counted) answered++;
      }
    }),
  );
  for (const open of [listeners, ...lines]) open.close();
  return answered / SECONDS;
}

async function directRate({ program: { port }, users }: Room): Promise<number> {
  const pairs = users.slice(0, WRITERS).flatMap((sender, index) => {
    const recipient = users[WRITERS + index];
    return recipient ? [{ sender, recipient }] : [];
  });
  const load = { port, pairs, seconds: SECONDS, warmUpSeconds: WARM_UP_SECONDS, text: TEXT };
  return (await putLoad(load)).received / SECONDS;
}

/** Milliseconds for the page that opening the room shows. */
async function pageTime({ program: { port }, roomId, users }: Room): Promise<number> {
  const url = `http://127.0.0.1:${port}/_tarvesk/client/v1/rooms/channel/history?r=1&roomId=${encodeURIComponent(roomId)}`;
  const headers = { authorization: `Bearer ${users[0]?.token}` };
  const times: number[] = [];
  for (let page = 0; page < PAGES; page++) {
    const start = performance.now();
    await (await fetch(url, { headers })).arrayBuffer();
    times.push(performance.now() - start);
  }
  return median(times);
}

export async function run(): Promise<BenchRow[]> {
  const folders = [temporaryFolder(), temporaryFolder()] as const;
  const rooms: Room[] = [];
  try {
    const small = await startRoom(folders[0].folder, FEW_POSTS);
    rooms.push(small);
    const large = await startRoom(folders[1].folder, MANY_POSTS);
    rooms.push(large);
    const [smallPage, largePage] = [await pageTime(small), await pageTime(large)];

    // In turn, so that a busy machine slows them alike.
    const rates = { direct: [] as number[], small: [] as number[], large: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      rates.direct.push(await directRate(small));
      rates.small.push(await postRate(small));
      rates.large.push(await postRate(large));
    }
    const ratio = (of: readonly number[], to: readonly number[]) =>
      median(of.map((rate, round) => rate / (to[round] ?? 0)));
    const value = median(rates.small);
    return [
      {
        name: 'posts to 1,000 members, 100 connected, beside direct messages',
        unit: '/s',
        value,
        floor: median(rates.direct),
        ratio: ratio(rates.small, rates.direct),
      },
      {
        name: 'the same with 1,000,000 posts in the journal',
        unit: '/s',
        value: median(rates.large),
        floor: value,
        ratio: ratio(rates.large, rates.small),
        aim: '>= 0.9',
      },
      {
        name: 'newest page of 1,000,000 posts, beside that of 1,000',
        unit: 'ms',
        value: largePage,
        floor: smallPage,
        ratio: largePage / smallPage,
        aim: '<= 1.2',
      },
    ];
  } finally {
    for (const { program } of rooms) await program.stop();
    for (const { remove } of folders) remove();
  }
}
