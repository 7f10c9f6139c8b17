/** Whatever can be taken away, by every route that there is: the callers know all ids, and have no part in any of it. */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type Fields, fieldsOf, listOf, ownCopyOfPost } from '@tarvesk/wire';
import { newToken } from '../src/accounts/index.ts';
import { makeRoom } from '../src/rooms/index.ts';
import { createNetwork, FED, startHomeserver } from './federation/homeserver.ts';
import { historyOf } from './store/reading.ts';
import { openWholeHome } from './whole-home.ts';

const [ANN, BOB, CARL, MALLORY] = [
  'ann:home.test',
  'bob:home.test',
  'carl:home.test',
  'mallory:evil.test',
] as const;
/** Everything has it: message, post, comment, file and what waits for its hour. */
const ID = 'm';

test('no route takes anything away, or puts something in its place, for who only knows its id', async (t) => {
  const network = createNetwork();
  const evil = await startHomeserver(t, network, 'evil.test');
  const now = () => network.clock.now;
  const { home, routes, port, close } = await openWholeHome(
    { domain: 'home.test', resolver: network.resolver },
    now,
  );
  t.after(close);

  const { store, storage } = home;
  for (const user of [ANN, BOB, CARL]) store.createAccount(user, { salt: '', hash: '' });
  const people = { members: [ANN, BOB, CARL, MALLORY], subscribers: [], perms: { pinMessages: false } };
  const readers = { members: [ANN], subscribers: [BOB, CARL, MALLORY] };
  const made = { creator: ANN, domain: 'home.test', now: now() };
  const pinned = [{ msgId: ID, by: ANN, at: 1 }];
  const rooms = [
    { ...makeRoom({ ...made, type: 'channel' }), ...readers, pinned, keep: pinned, comments: true },
    { ...makeRoom({ ...made, type: 'group', gk: true }), ...people, pinned, keep: pinned, comments: true },
    { ...makeRoom({ ...made, type: 'group' }), ...people, pinned, keep: pinned },
  ].map((room) => store.saveRoom(room));
  const sealed = { ct: 'aa', nonce: 'bb', epoch: 1 };
  for (const { id: roomId, type, gk } of rooms) {
    const own = { to: ANN, from: ANN, kind: 'selfsync', text: 'true' };
    if (type === 'channel' || gk) {
      store.appendChannelPost(roomId, { msgId: ID, from: ANN, ...sealed });
      store.commentAdd(roomId, ID, { msgId: ID, from: BOB, ...sealed });
      store.appendHistory(ANN, { envelope: { ...own, msgId: ownCopyOfPost(ID) } });
    } else {
      store.appendHistory(BOB, { roomId, envelope: { to: BOB, from: ANN, roomId, msgId: ID, text: 'true' } });
      store.appendHistory(ANN, { envelope: { ...own, msgId: ID } });
    }
  }
  store.appendHistory(BOB, { envelope: { to: BOB, from: ANN, msgId: ID, text: 'true' } });
  store.appendHistory(ANN, { envelope: { to: ANN, from: ANN, kind: 'selfsync', sp: BOB, msgId: ID } });
  store.putScheduled({ id: ID, userId: ANN, at: now() + 9e6, peer: BOB, msgId: ID, envelopes: [] });
  await storage.put(ID, { ciphertext: 'aa', owner: ANN, room: rooms[0]?.id, msg: ID });
  await storage.put('photo', { ciphertext: 'aa', owner: ANN, dm: [ANN, BOB], msg: ID });

  /** Of the callers' own chats, and of what they wrote themselves to a group without a journal, devices may hear. */
  const isOwn = ({ roomId, peer, envelope, mediaIds }: Fields): boolean => {
    const by = peer ?? fieldsOf(envelope).from;
    const isOfChat = (!roomId || roomId === rooms[2]?.id) && listOf(mediaIds).length === 0;
    return isOfChat && (by === CARL || by === MALLORY);
  };
  const notices = () =>
    store
      ._p("SELECT rec FROM queues WHERE kind IN ('deletion', 'edit', 'convpurge') AND userId IN (?, ?)")
      .all(ANN, BOB)
      .map(({ rec }) => fieldsOf(JSON.parse(String(rec))))
      .filter((notice) => !isOwn(notice));
  const held = [ANN, BOB].map((user) => historyOf(store, user).length);
  const state = () => ({
    history: [ANN, BOB].map((user, at) => historyOf(store, user).slice(0, held[at])),
    posts: rooms.map(({ id }) => [store.getChannelPost(id, ID), store.commentGet(id, ID)?.post]),
    marks: rooms.map(({ id }) => [store.getRoom(id)?.pinned, store.getRoom(id)?.keep]),
    waiting: store.listScheduled(ANN),
    files: [ID, 'photo'].map((id) => storage.has(id)),
    notices: notices(),
  });

  const before = state();
  const ids = { msgId: ID, id: ID, mediaId: ID, thread: ID, msgIds: [ID], seqs: [1, 2, 3, 4, 5, 6, 7, 8] };
  const asked = { ...ids, ...sealed, mediaIds: [ID, 'photo'], unpin: true, off: true, text: 'forged' };
  const chats = [
    {},
    ...[ANN, BOB].map((peer) => ({ peer, to: peer })),
    ...rooms.map(({ id }) => ({ roomId: id, to: BOB })),
  ];
  const taking = routes.filter(({ method }) => method !== 'GET' && method !== 'HEAD');
  assert.ok(taking.length > 100);
  for (const { path, method } of taking) {
    for (const chat of chats) {
      for (const how of [{ everyone: true }, { more: true }]) {
        const envelope = { to: BOB, ...chat, msgId: ID, text: 'forged' };
        const body = { ...asked, ...chat, ...how, envelopes: [envelope] };
        const isFed = path.startsWith(FED);
        // Whoever has left, or signed out, could do less by the next route.
        for (const room of rooms) store.saveRoom(room);
        const token = newToken();
        store.putToken(token, CARL);
        const speaker = { from: MALLORY, me: MALLORY, by: MALLORY, op: 'channel-delete' };
        const sent = isFed ? evil.signFed('home.test', path, { ...body, ...speaker }, MALLORY) : body;
        await fetch(`http://127.0.0.1:${port}${path}`, {
          method: method === '*' ? 'POST' : method,
          headers: isFed ? {} : { authorization: `Bearer ${token}` },
          body: JSON.stringify(sent),
        }).then((reply) => reply.body?.cancel());
        assert.deepEqual(state(), before, `${path} ${JSON.stringify({ ...chat, ...how })}`);
      }
    }
  }
});

/** Who calls what erases, and whose right is asked there. A new place belongs here only once it asks as well. */
const ERASING = {
  'messages/delete-message.ts': 'the user’s own copies; for those of others `performDelete`',
  'messages/erase-chat.ts': 'the user’s own side',
  'delivery/from-peers.ts': 'files of what the room’s home says is gone',
  'notices/deletion.ts': '`mayDelete`',
  'notices/deletion-notices.ts': '`hasSay`, for other homeservers',
  'notices/erase-ahead.ts': 'for the two purges',
  'notices/purge.ts': 'one’s own chat with the one who asks; files by `removeAll`',
  'room-ops/operations/comments.ts': 'author, moderator or owner of the section',
  'room-ops/operations/journal-delete.ts': 'author, moderator or owner of the section',
  'account-end/rooms.ts': 'nobody is left in the room',
  'account-end/close.ts': 'the user’s Favourites, and the picture if he has uploaded it',
} as const;

test('nothing is erased at a place where nobody has judged who may', () => {
  const source = join(import.meta.dirname, '../src');
  const calls =
    /\b(?:store\.(?:takeAway|markPurged|deleteConversation|thinConversation|deleteChannelPost)|storage\.remove\w*|purgeConversation)\(/;
  const erasing = globSync('**/*.ts', { cwd: source }).filter(
    (file) => !/^(?:store|storage)\//.test(file) && calls.test(readFileSync(join(source, file), 'utf8')),
  );
  assert.deepEqual(erasing.sort(), Object.keys(ERASING).sort());
});
