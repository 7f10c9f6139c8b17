import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addParticipant,
  ban,
  DEFAULT_REACTIONS,
  keepMessage,
  keepSet,
  makeRoom,
  PIN_MAX,
  pinMessage,
  postRefusal,
  type RoomRecord,
  removeParticipant,
  roomFull,
  setMemberTag,
  setRole,
  setRoomReactions,
  setRoomSettings,
  setSecOff,
  splitJoin,
  transferOwner,
  unpinGone,
  viewFor,
} from '../../src/rooms/index.ts';

const make = (type: 'group' | 'channel', gk = false): RoomRecord => {
  const room = makeRoom({ type, creator: 'o:x', domain: 'x.org', gk, now: 1 });
  for (const user of ['a:x', 'b:x']) addParticipant(room, user);
  return room;
};
const settings = (room: RoomRecord, patch: Record<string, unknown>): RoomRecord =>
  setRoomSettings(room, 'o:x', patch);

test('a new room has the key that its kind needs', () => {
  const kinds = [make('channel', true), make('group', true), make('group')];
  assert.deepEqual(
    kinds.map(({ gk, keyEpoch }) => [gk, keyEpoch]),
    [
      [false, 1],
      [true, 1],
      [false, 0],
    ],
  );
  assert.throws(() => makeRoom({ type: 'room', creator: 'o:x', domain: 'x', now: 1 }), /type должен быть/);
});

test('only a whole token is split off a link', () => {
  const id = '!0123456789abcdef:x.org';
  const token = 'ab'.repeat(12);
  assert.deepEqual(splitJoin(`${id}~${token}`), { roomId: id, joinToken: token });
  for (const text of [`${id}~${token.toUpperCase()}`, `${id}~abc`, `${id}~${token}~${token}`]) {
    assert.deepEqual(splitJoin(text), { roomId: text, joinToken: null });
  }
});

test('who leaves a shared-key group makes its key stale, and keeps his restrictions', () => {
  const room = make('group', true);
  settings(room, { permException: { userId: 'a:x', perms: { sendMessages: false } } });
  removeParticipant(room, 'outsider:x');
  assert.equal(room.keyStale, false);
  removeParticipant(room, 'a:x');
  assert.equal(room.keyStale, true);
  assert.equal(postRefusal(room, 'a:x')?.code, 'not-member');
  addParticipant(room, 'a:x');
  assert.equal(postRefusal(room, 'a:x')?.code, 'no-send');
  ban(room, 'o:x', 'a:x');
  assert.equal(postRefusal(room, 'a:x')?.code, 'banned');
});

test('after a transfer the old owner is a plain participant, also when he had left and come back', () => {
  for (const room of [make('channel'), addParticipant(removeParticipant(make('channel'), 'o:x'), 'o:x')]) {
    const channel = transferOwner(room, 'o:x', 'a:x', 5);
    assert.deepEqual(
      [channel.owner, channel.admins, channel.members, channel.subscribers],
      ['a:x', [], ['a:x'], ['b:x', 'o:x']],
    );
  }
  const group = transferOwner(make('group'), 'o:x', 'a:x', 5);
  assert.deepEqual([group.members, group.subscribers, group.admins], [['o:x', 'a:x', 'b:x'], [], []]);
  assert.deepEqual([group.prevOwner, group.transferredAt], ['o:x', 5]);
});

test('only groups that encrypt for each member are ever full', (t) => {
  t.after(() => delete process.env.TARVESK_OLD_GROUP_MAX);
  process.env.TARVESK_OLD_GROUP_MAX = '3';
  assert.ok(roomFull(make('group'), 'c:x'));
  assert.ok(!roomFull(make('group'), 'a:x'));
  assert.ok(!roomFull(make('group', true), 'c:x'));
  process.env.TARVESK_OLD_GROUP_MAX = 'many';
  assert.ok(!roomFull(make('group'), 'c:x'));
});

for (const [patch, stored] of [
  [{ slowModeSec: 45 }, { slowModeSec: 0 }],
  [{ slowModeSec: '300' }, { slowModeSec: 300 }],
  [{ mediaDriveDays: 3.9 }, { mediaDriveDays: 3 }],
  [{ mediaDriveDays: 0 }, { mediaDriveDays: 7 }],
  [
    { privacy: 'secret', gifsEnabled: null },
    { privacy: 'private', gifsEnabled: true },
  ],
  [{ editors: ['a:x', 'a:x', 'outsider:x', ''] }, { editors: ['a:x'] }],
  [
    { permExceptions: { 'a:x': { sendMedia: 0, fly: 1 }, 'b:x': {} } },
    { permExceptions: { 'a:x': { sendMedia: false } } },
  ],
  [
    JSON.parse('{"permException":{"userId":"__proto__","perms":{"sendMedia":false}}}'),
    { permExceptions: {} },
  ],
] as [Record<string, unknown>, Partial<RoomRecord>][]) {
  test(`settings ${JSON.stringify(patch)}`, () => {
    const room = settings(make('group'), patch);
    assert.deepEqual({ ...room, ...stored }, room);
  });
}

test('settings that a room cannot have are refused, after its new privacy is known', () => {
  for (const patch of [{ sectionsOn: true }, { comments: true }, { privacy: 'public', pwLock: true }]) {
    assert.throws(() => settings(make('group'), patch));
  }
  settings(settings(make('group'), { privacy: 'public' }), { privacy: 'private', pwLock: true });
  settings(make('group'), { sectionsOn: false });
  assert.throws(() => setRoomSettings(make('group'), 'a:x', {}), /владелец или админ/);
  assert.throws(() => settings(make('group'), { permException: { userId: 'o:x' } }), /все права/);
});

test('reactions fall back to the usual ones and stay within their bounds', () => {
  const set = (patch: Record<string, unknown>) => setRoomReactions(make('group'), 'o:x', patch);
  assert.deepEqual(set({ reactionEmojis: [] }).reactionEmojis, DEFAULT_REACTIONS);
  assert.equal(set({ reactionEmojis: Array(70).fill('x') }).reactionEmojis?.length, 64);
  assert.deepEqual(
    [0, 20, -3, '5'].map((maxReactions) => set({ maxReactions }).maxReactions),
    [11, 11, 1, 5],
  );
});

test('pins keep the newest, and go with their message', () => {
  const room = make('group');
  for (let n = 0; n <= PIN_MAX; n++) pinMessage(room, 'a:x', `m${n}`, { now: n });
  pinMessage(room, 'a:x', 'm1', { now: 99 });
  assert.deepEqual(
    [room.pinned?.length, room.pinned?.[0]?.msgId, room.pinned?.at(-1)?.msgId],
    [PIN_MAX, 'm2', 'm1'],
  );
  keepMessage(room, 'o:x', 'm7', { now: 1 });
  assert.equal(unpinGone(room, ['elsewhere']), false);
  assert.equal(unpinGone(room, ['m7']), true);
  assert.deepEqual([room.pinned?.length, keepSet(room).size], [PIN_MAX - 1, 0]);
  assert.throws(() => pinMessage(room, 'a:x', 'm'.repeat(129), { now: 1 }), /Неверное сообщение/);
});

test('a tag is cleaned, and an empty one goes', () => {
  const room = make('group');
  setMemberTag(room, 'o:x', 'a:x', '  a\tb\u200bc  ');
  assert.deepEqual(room.tags, { 'a:x': 'a bc' });
  setMemberTag(room, 'o:x', 'a:x', ' \u200b ');
  assert.deepEqual(room.tags, {});
});

test('a user mutes sections for himself alone, and the latest 200 stay muted', () => {
  const room: RoomRecord = make('group');
  for (let n = 0; n <= 200; n++) setSecOff(room, 'a:x', `s${n}`, true);
  assert.deepEqual([room.secOff?.['a:x']?.length, room.secOff?.['a:x']?.[0]], [200, 's1']);
  assert.equal(setSecOff(room, 'a:x', 's2', false).length, 199);
  assert.throws(() => setSecOff(room, 'a:x', 's'.repeat(65), true), /Неверная подпапка/);
  assert.ok(!('secOff' in viewFor(room, 'o:x')));
});

test('the view shows defaults for what is missing or odd, and no secrets', () => {
  const room: RoomRecord = {
    ...make('group'),
    name: '!0123456789:x.org',
    mediaDriveDays: 9,
    maxReactions: 0,
    joinSecret: 'ab',
    gkJoin: { 'a:x': 1 },
  };
  const view = viewFor(room, 'o:x');
  assert.deepEqual(
    [view.name, view.mediaDriveDays, view.maxReactions, view.maxMembers],
    ['Группа', 7, 11, 1000],
  );
  assert.ok(!('joinSecret' in view) && !('gkJoin' in view));
  assert.ok(!('maxMembers' in viewFor(make('group', true), 'o:x')));
});

test('a role is changed only to one that exists', () => {
  const room = make('channel');
  assert.throws(() => setRole(room, 'o:x', 'a:x', 'owner'), /Неизвестная роль/);
  setRole(room, 'o:x', 'a:x', 'admin');
  assert.deepEqual(
    [room.admins, room.subscribers],
    [
      ['o:x', 'a:x'],
      ['a:x', 'b:x'],
    ],
  );
});
