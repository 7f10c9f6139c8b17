/** What only the client's side has: views that are missing or incomplete, and explanations. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  canPostSec,
  cleanTag,
  composerState,
  exceptionFromPerms,
  type MaybeRoom,
  restrictionsOf,
  roleOf,
  secChain,
  secChildren,
  secRuleLabel,
  secVisible,
} from '@tarvesk/client/room-rights';

/**
 * Has no `perms` and no exceptions, so the tests that spread it start from the default rights of a
 * plain member `a:x`.
 */
const group = { type: 'group', owner: 'o:x', admins: [], members: ['o:x', 'a:x'] };

// The expected values are `canPost`, `code` and `detail`. A detail does not imply a refusal: the
// owner of a read-only group may post and still gets 'readonly-admin'. A group that has not loaded
// lets one write, a channel does not.
for (const [name, room, me, type, expected] of [
  ['a channel that loads', null, 'a:x', 'channel', [false, 'loading', null]],
  ['a group that loads', null, 'a:x', 'group', [true, null, null]],
  ['no members yet', { ...group, members: [] }, 'a:x', '', [false, 'loading', 'room-incomplete']],
  ['no members yet, the owner', { ...group, members: [] }, 'o:x', '', [true, null, null]],
  ['another spelling', group, ' A:x', '', [false, 'id-mismatch', null]],
  ['an outsider', group, 'c:x', '', [false, 'not-member', null]],
  ['the owner of a read-only group', { ...group, readOnly: true }, 'o:x', '', [true, null, 'readonly-admin']],
  [
    'muted by the group',
    { ...group, perms: { sendMessages: false } },
    'a:x',
    '',
    [false, 'no-send', 'group'],
  ],
  [
    'muted alone',
    { ...group, permExceptions: { 'a:x': { sendMessages: false } } },
    'a:x',
    '',
    [false, 'no-send', 'personal'],
  ],
  [
    'the creator of an old room',
    { type: 'channel', owner: '', creator: 'a:x' },
    'a:x',
    '',
    [true, null, null],
  ],
] as [string, MaybeRoom, string, string, [boolean, string | null, string | null]][]) {
  test(`composer: ${name}`, () => {
    const { canPost, code, detail } = composerState(room, me, type);
    assert.deepEqual([canPost, code, detail], expected);
  });
}

// The group sets no rights of its own, so media allowed and own tag locked are already its
// defaults and leave nothing to store.
test('an exception holds only what differs from the group', () => {
  assert.equal(exceptionFromPerms(group, { sendMedia: true, changeOwnTag: false }), null);
  assert.deepEqual(exceptionFromPerms(group, { sendMedia: false }), { sendMedia: false });
  const restricted = { ...group, permExceptions: { 'a:x': { sendMedia: false, changeOwnTag: true } } };
  assert.deepEqual(restrictionsOf(restricted, 'a:x'), ['sendMedia']);
  // Every plain object inherits a `constructor`, so a user id of that name must not be taken for
  // an entry of `permExceptions`.
  assert.equal(roleOf({ ...group, permExceptions: {} }, 'constructor'), 'none');
});

test('sections: order, cycles, locks and owners in a read-only group', () => {
  // `a` is locked for plain members and `below` has no rule of its own but lies in it. `x` and `y`
  // name each other as parent.
  const room: MaybeRoom = {
    ...group,
    gk: true,
    readOnly: true,
    sectionsOn: true,
    sections: [
      { id: 'b', order: 2, own: ['a:x'], owners: ['a:x'], write: 'owners' },
      { id: 'a', order: 1, parentId: null, rule: { minRole: 'admin' } },
      { id: 'below', parentId: 'a' },
      { id: 'x', parentId: 'y' },
      { id: 'y', parentId: 'x' },
    ],
  };
  // A `parentId` that is null and one that is absent both mean the top level. `order` decides
  // there, not the place in the list.
  assert.deepEqual(
    secChildren(room, null).map(({ id }) => id),
    ['a', 'b'],
  );
  // The chain holds each section of the cycle once and stops, where following the parents blindly
  // would not end.
  assert.equal(secChain(room, 'x').length, 2);
  // The member still sees the locked section itself, but not what lies below it, nor an id that
  // does not exist.
  assert.deepEqual(
    ['a', 'below', 'gone'].map((id) => secVisible(room, id, 'a:x')),
    [true, false, false],
  );
  // Owning section `b` outweighs the read-only group, but only inside that section.
  assert.ok(canPostSec(room, 'b', 'a:x') && !canPostSec(room, null, 'a:x'));
});

test('labels and tags', () => {
  // People who are allowed by name add nothing to a rule that already admits all members, so they
  // are counted only beside a narrower one.
  assert.equal(secRuleLabel({ minRole: 'member', allow: ['x'] }), 'Все участники');
  assert.equal(secRuleLabel({ minRole: 'admin', allow: ['x', 'y'] }), 'Админы и владелец + 2');
  // The tab becomes a space, the zero-width space vanishes and the ends are trimmed. What is left
  // is cut at 24 characters.
  assert.equal(cleanTag('  a\tb\u200bc  '), 'a bc');
  assert.equal(cleanTag('я'.repeat(30)).length, 24);
});
