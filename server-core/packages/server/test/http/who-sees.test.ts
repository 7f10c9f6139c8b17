/** What people who have no part in it see of a user and a private room, on every road of a whole homeserver. */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { CLIENT, FEDERATION, withQuery } from '@tarvesk/wire';
import { operationsOf } from '../../src/room-ops/operations/index.ts';
import { makeRoom, type RoomRecord } from '../../src/rooms/index.ts';
import { openWholeHome } from '../whole-home.ts';

const [ANN, EVE, FOE, FRIEND] = ['ann', 'eve', 'foe', 'friend'].map((name) => `${name}:one.test`) as [
  string,
  string,
  string,
  string,
];
/**
 * The odd milliseconds make a row of digits that no other number in an answer is likely to
 * contain.
 */
const LAST_HERE = Date.UTC(2026, 0, 2, 3, 4, 5, 678);
/** None of it is for strangers, in whatever answer it stands. */
const PRIVATE = {
  'when Ann was here': String(LAST_HERE),
  'her device’s name': 'ann-phone',
  'her friend, and who is in her room': FRIEND,
  'whom she has shut out': FOE,
  'what her room is about': 'about-the-room',
  'what is pinned there': 'pinned-post',
};

/** None of it is for a member who came later, and is not let into a section. */
const HIDDEN = {
  'a post from before his time': 'sealed-old',
  'a post of a closed section': 'sealed-secret',
  'a comment there': 'sealed-comment',
  'a reaction there': '🦄',
};

/** Whatever can be read without a login, and why it may. */
const OPEN_READS = {
  [`${FEDERATION}media-policy`]:
    'which media a user refuses from strangers, or from a user of the asking server',
  [`${FEDERATION}delivery-gaps`]: 'which devices lack messages whose random ids the asker knows',
  [`${FEDERATION}presence`]: 'for homeservers that do not sign their question yet',
  [`${FEDERATION}verify`]: 'whether a request with this random id came from here',
  [`${FEDERATION}rooms/preview`]: 'what a link leads to',
  [`${FEDERATION}vpn-login/verify`]: 'whether a login with this random id came from here',
  [`${FEDERATION}tovel-key`]: 'the public key of a wallet',
  [`${FEDERATION}bundle`]: 'public keys',
  [`${FEDERATION}devices`]: 'public keys',
  [`${FEDERATION}peer-state`]: 'whether an account exists',
  [`${FEDERATION}profile`]: 'name and picture',
  [`${FEDERATION}media-has`]: 'whether a file with this random id is here',
  [`${FEDERATION}media-proof`]: 'the signed hash of sealed bytes with this random id',
  [`${FEDERATION}media`]: 'sealed bytes of a file with this random id',
  [`${FEDERATION}drive-manifest-mirror`]: 'sealed backup pointers, for their owner’s server',
  [`${CLIENT}bundle`]: 'public keys',
  [`${CLIENT}profile`]: 'name and picture',
  [`${CLIENT}config`]: 'the server itself',
  [`${CLIENT}drive/pin-list`]: 'for a drive that signs its question',
  [`${CLIENT}drive/get/*`]: 'sealed chunks by their hash',
  [`${CLIENT}drive/have/*`]: 'sealed chunks by their hash',
  '/.well-known/tarvesk/server': 'the server itself',
  '/health': 'the server itself',
};

/**
 * Sets up a home in which each sign of PRIVATE is really stored: Ann's device, last visit and
 * privacy lists, and a room of hers with a description, a pinned post, a friend inside and a foe
 * banned. EVE has a token and no part in any of it. A missing sign would let the tests pass
 * without proving anything.
 */
async function start(t: TestContext) {
  let time = LAST_HERE;
  const { home, routes, port, close } = await openWholeHome({ domain: 'one.test' }, () => time);
  t.after(close);

  const { store } = home;
  for (const user of [ANN, EVE, FOE, FRIEND]) store.createAccount(user, { salt: '', hash: '' });
  store.putToken('eve', EVE);
  store.putDevice(ANN, 'd', { key: 1 }, { name: 'ann-phone' });
  store.setLastSeen(ANN, LAST_HERE);
  store.putPrivacy(ANN, { lastSeen: 'nobody', blocked: [FOE], mediaAllow: [FRIEND] });
  const room: RoomRecord = {
    ...makeRoom({ type: 'group', gk: true, name: 'Room', creator: ANN, domain: 'one.test', now: LAST_HERE }),
    members: [ANN, FRIEND],
    banned: [FOE],
    joinSecret: 'ab'.repeat(12),
    description: 'about-the-room',
    pinned: [{ msgId: 'pinned-post', by: ANN, at: 1 }],
  };
  store.createRoom(room);
  store.appendChannelPost(room.id, { msgId: 'post', from: FRIEND, epoch: 1, ct: 'c', nonce: 'n' });
  // The clock moves on a day after the set-up, so that an answer which merely gives the present
  // time doesn't contain LAST_HERE.
  time += 86_400_000;
  return { home, routes, port, roomId: room.id };
}

/**
 * Searches the raw text, so a sign is found at whatever depth or under whatever key it stands. An
 * error text that quotes it counts as well.
 */
function assertHides(hidden: Record<string, string>, answer: string, road: string): void {
  for (const [what, sign] of Object.entries(hidden))
    assert.ok(!answer.includes(sign), `${road} tells ${what}`);
}

test('no road tells strangers about others, and each that is open to all has been judged', async (t) => {
  const { routes, port, roomId } = await start(t);
  // Routes for any method count as reads too, since a GET reaches them.
  const reads = routes.filter(({ method }) => method === 'GET' || method === '*');
  const open = reads.filter(({ access }) => access === 'open').map(({ path }) => path);
  // Compares in both directions: a new open route fails until it has a reason in OPEN_READS, and
  // so does a reason whose route is gone or now asks for a login.
  assert.deepEqual(open.sort(), Object.keys(OPEN_READS).sort());

  // Ann and her room are given under many parameter names at once, so that one query suits all
  // routes. The values are none of the signs, so a route that echoes its question does not fail.
  const names = { userId: ANN, to: ANN, peer: ANN, owner: ANN, user: ANN, roomId, chat: roomId };
  const query = { ...names, thread: 'post', msgId: 'post', msgIds: 'post', id: 'post' };
  for (const { path, access } of reads) {
    if (access === 'admin') continue;
    // First nobody, then a user who is logged in but a stranger to Ann.
    for (const authorization of ['', 'Bearer eve']) {
      const url = `http://127.0.0.1:${port}${withQuery(path.replace('*', 'x'), query)}`;
      const reply = await fetch(url, { headers: { authorization } });
      assertHides(PRIVATE, await reply.text(), path);
    }
  }
});

test('no operation tells strangers what is in a private room, nor a member what is hidden from him', async (t) => {
  const { home, roomId } = await start(t);
  const { store } = home;
  const post = (msgId: string, more = {}) =>
    store.appendChannelPost(roomId, {
      msgId,
      from: ANN,
      epoch: 1,
      ct: `sealed-${msgId}`,
      nonce: 'n',
      ...more,
    });
  // The number of this post becomes the friend's point of entry below, which puts the post itself
  // before his time.
  const { seq } = post('old');
  // This one comes after his entry, so the closed section alone hides it from him.
  post('secret', { sec: 's', sk: 1 });
  // Both threads get a comment and a reaction, since these could give away a hidden post even
  // where its text is held back.
  for (const thread of ['old', 'secret']) {
    store.commentAdd(roomId, thread, { msgId: `on ${thread}`, from: ANN, ct: 'sealed-comment' });
    store.toggleReaction(roomId, thread, '🦄', ANN);
  }
  const closed = { id: 's', parentId: null, meta: { ct: 'm', nonce: '', epoch: 1 }, createdAt: 1 };
  // The friend stays a plain member: history is shut up to his entry, and the section wants an
  // owner and lists no exceptions.
  const room: RoomRecord = {
    ...(store.getRoom(roomId) as RoomRecord),
    ...{ comments: true, historyVisible: false, gkJoin: { [FRIEND]: seq } },
    ...{ sectionsOn: true, sections: [{ ...closed, rule: { minRole: 'owner', allow: [] } }] },
  };

  // The operations are built on an empty object just to learn their names; the calls below go
  // through the home's own rooms.
  const names = [...operationsOf(Object(null)).keys()];
  // Guards against an empty or shrunken map, with which the loops would pass without asking much.
  assert.ok(names.length > 40);
  // Fields for operations that write; their values differ from the signs, so what a reader posts
  // himself is not taken for a leak.
  const sealed = { epoch: 1, ct: 'c', nonce: 'n' };
  for (const [reader, hidden] of [
    [EVE, PRIVATE],
    [FRIEND, HIDDEN],
  ] as const) {
    for (const msgId of ['old', 'secret']) {
      // One set of arguments serves all operations. The user named is EVE and the emoji is not the
      // one Ann used, so an echo of either matches no sign.
      const about = { msgId, thread: msgId, threads: [msgId], userId: EVE, id: 's', emoji: '👍' };
      for (const op of names) {
        // The variants ask for different forms of an answer, and the last replaces the message id
        // with an empty one. They are spread last in the call, so they win over the common
        // arguments.
        for (const page of [{}, { r: 1 }, { r: 1, ids: 1 }, { before: '0' }, { msgId: '' }]) {
          // Saved anew before each call, because an earlier operation may have changed the room,
          // and the reader's standing in it must be the same for all.
          store.saveRoom(room);
          const { data } = await home.rooms.roomOp(op, reader, { roomId, ...about, ...sealed, ...page });
          // Data that is undefined would make stringify return undefined and the search throw, so
          // each operation has to answer with something.
          assertHides(hidden, JSON.stringify(data), op);
        }
      }
    }
  }
});
