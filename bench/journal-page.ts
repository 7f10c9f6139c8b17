/** The time to open a page of a group's journal, beside decrypting the same posts and checking their signatures. */
import { TarveskClient } from '@tarvesk/client/inside';
import { decryptBlob } from '@tarvesk/crypto';
import { hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';
import {
  addGroup,
  addUsers,
  DOMAIN,
  ROOM,
  startHomeserver,
  temporaryFolder,
  withStore,
} from './homeserver/process.ts';
import { type BenchRow, beside, inTurn, perSecond } from './row.ts';

const POSTS = 1000;
const ROUNDS = 15;
const WARM_UP = 3;
const TEXT = 'Обычное сообщение средней длины, каких в переписке большинство.';

/**
 * Creates the room's key for epoch 1 inside the client and seals the posts with it. The same
 * client has to open them later, and `bareWork` reads the key from the same place.
 */
async function seal(client: TarveskClient) {
  const hex = client.rooms.keys.create(ROOM, 1);
  const posts = [];
  for (let n = 0; n < POSTS; n++) {
    const msgId = `m${n}`;
    const inner = { t: 'text', body: TEXT, msgId, sts: 1_700_000_000_000 + n };
    const sealed = await client.rooms.sealSigned(ROOM, { epoch: 1, hex }, inner);
    posts.push({ msgId, from: client.userId, ...sealed });
  }
  return posts;
}

type Posts = Awaited<ReturnType<typeof seal>>;

/** The floor: decrypts the posts and checks their signatures. The signed texts are made beforehand, and cost no time. */
function bareWork(client: TarveskClient, posts: Posts): () => void {
  const key = hexToBytes(client.rooms.keys.get(ROOM, 1) ?? '');
  const sealed = posts.map(({ nonce, ct }) => {
    const [n, c] = [hexToBytes(nonce), hexToBytes(ct)];
    const object = JSON.parse(new TextDecoder().decode(decryptBlob(key, n, c)));
    // The signature can't cover itself, so the text to hash is made from the remaining fields.
    const { s, ...rest } = object;
    const signed = utf8(JSON.stringify(rest));
    const message = TarveskClient._gkSigMsg(ROOM, 1, object);
    return { nonce: n, ct: c, signed, message, pub: hexToBytes(object.a.pub), signature: hexToBytes(s) };
  });
  // Only this closure is timed. Parsing the JSON and decoding the hex are already done above, so
  // they don't count towards the floor.
  return () => {
    for (const { nonce, ct, pub, signed, message, signature } of sealed) {
      decryptBlob(key, nonce, ct);
      sha256(signed);
      if (!ed25519Verify(pub, message, signature)) throw new Error('not signed');
    }
  };
}

function prepareRoom(folder: string, posts: Posts): string {
  return withStore(folder, (store) => {
    const [owner] = addUsers(store, 1);
    if (!owner) throw new Error('no account');
    addGroup(store, [owner]);
    store._tx(() => {
      for (const post of posts) store.appendChannelPost(ROOM, post);
    });
    return owner.token;
  });
}

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  // The client gets the token of the room's only member below, once the store is filled, and its
  // `baseUrl` when the port is known.
  const client = new TarveskClient({ name: 'user0', userId: `user0:${DOMAIN}`, baseUrl: '' });
  await client.init();
  const posts = await seal(client);
  client.token = prepareRoom(folder, posts);
  const homeserver = await startHomeserver(folder);
  client.baseUrl = `http://127.0.0.1:${homeserver.port}`;
  // Fetched once, so that `opening` works on the same posts each round without the fetching of the
  // page in its time.
  const { posts: fetched } = await client._get(
    `/_tarvesk/client/v1/rooms/channel/history?roomId=${encodeURIComponent(ROOM)}&r=1&limit=${POSTS}`,
  );
  // A page that lacks a post, or has one without `gk`, stops the run instead of counting as a fast
  // one.
  const assertAll = (opened: readonly { gk?: unknown }[]): void => {
    if (opened.length !== POSTS || !opened.every(({ gk }) => gk)) throw new Error('posts are missing');
  };
  const bare = bareWork(client, posts);
  // Three rounds go unrecorded and 15 are kept. In each, the three works run one after another on
  // 1,000 posts: 50 ms would give 20,000 posts a second.
  const rates = await inTurn(
    ROUNDS,
    {
      whole: () =>
        perSecond(POSTS, async () => assertAll((await client.getJournal(ROOM, { limit: POSTS })).posts)),
      opening: () =>
        perSecond(POSTS, async () => assertAll(await client.rooms.openPage(ROOM, { posts: fetched }))),
      bare: () => perSecond(POSTS, bare),
    },
    WARM_UP,
  );
  // Both rows share the floor `rates.bare`. A ratio of 0.8 means that the client needs 1.25 times
  // as long as the bare work.
  const row = (name: string, values: readonly number[], aim?: string): BenchRow =>
    beside(`a page of ${POSTS} posts, ${name}`, 'posts/s', values, rates.bare, aim);
  return [row('opened', rates.opening, '>= 0.8'), row('fetched and opened', rates.whole)];
}
