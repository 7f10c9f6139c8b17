/** The home server decides on its record, clients predict the answer from the view: both must say the same. */

import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as client from '@tarvesk/client/room-rights';
import * as home from '../../src/rooms/index.ts';
import { viewFor } from '../../src/rooms/index.ts';

const USERS = ['owner', 'admin', 'admin2', 'mod', 'mod2', 'muted', 'plain', 'banned', 'outsider'] as const;
type User = (typeof USERS)[number];

function room(type: 'group' | 'channel', change: Partial<home.RoomRecord> = {}): home.RoomRecord {
  const made = home.makeRoom({ type, creator: 'owner', domain: 'x.org', now: 1 });
  const people = ['admin', 'admin2', 'mod', 'mod2', 'muted', 'plain'];
  for (const user of people) home.addParticipant(made, user);
  return {
    ...made,
    admins: ['owner', 'admin', 'admin2'],
    moderators: ['mod', 'mod2'],
    banned: ['banned'],
    permExceptions: { muted: { sendMessages: false, pinMessages: false }, plain: { changeOwnTag: true } },
    ...change,
  };
}

const noRights = { sendMessages: false, addMembers: false, pinMessages: false };
const ROOMS: Record<string, home.RoomRecord> = {
  group: room('group'),
  'read-only group': room('group', { readOnly: true }),
  'group without rights': room('group', {
    perms: noRights,
    permExceptions: { plain: { sendMessages: true } },
  }),
  'group whose owner left': home.removeParticipant(room('group'), 'owner'),
  channel: room('channel'),
};

const allowed = (change: () => unknown): boolean => {
  try {
    change();
    return true;
  } catch {
    return false;
  }
};

/** For each right: who has it at home, who has it by the view, and who must have it in each room. */
type OnRoom = (room: home.RoomRecord, user: string) => boolean;
type OnView = (view: home.RoomView, user: string) => boolean;
const writers: User[] = ['owner', 'admin', 'admin2', 'mod', 'mod2', 'plain'];
const managers: User[] = ['owner', 'admin', 'admin2'];
const RIGHTS: Record<string, [OnRoom, OnView, Record<string, User[]>]> = {
  post: [
    home.canPost,
    (view, user) => client.composerState(view, user).canPost,
    {
      group: writers,
      'read-only group': managers,
      'group without rights': [...managers, 'plain'],
      'group whose owner left': writers,
      channel: managers,
    },
  ],
  pin: [home.canPin, client.canPin, { group: writers, 'group without rights': managers, channel: managers }],
  invite: [
    home.canInvite,
    (view, user) => client.myRights(view, user).canInvite,
    { group: [...writers, 'muted'], 'group without rights': managers, channel: managers },
  ],
  'edit any post': [home.canEditAny, client.canEditAny, { group: managers, channel: managers }],
  moderate: [home.canModerate, client.isModerator, { group: [...managers, 'mod', 'mod2'] }],
};

for (const [right, [atHome, byView, expected]] of Object.entries(RIGHTS)) {
  test(`both sides agree who may ${right}`, () => {
    for (const [name, record] of Object.entries(ROOMS)) {
      const having = USERS.filter((user) => atHome(record, user));
      assert.deepEqual(
        USERS.filter((user) => byView(viewFor(record, record.owner), user)),
        having,
        name,
      );
      if (expected[name]) assert.deepEqual(new Set(having), new Set(expected[name]), name);
    }
  });
}

const copy = (record: home.RoomRecord): home.RoomRecord => structuredClone(record);
/** Pairs "actor>target" that are allowed in the plain group. */
const DEEDS: Record<
  string,
  [(r: home.RoomRecord, a: string, t: string) => boolean, typeof client.canActOn, string[], string[]]
> = {
  'remove somebody': [
    home.canActOn,
    client.canActOn,
    ['owner>admin', 'admin>mod', 'mod>plain', 'mod>outsider'],
    ['admin>owner', 'admin>admin2', 'mod>mod2', 'plain>muted', 'owner>owner'],
  ],
  'change a role': [
    (record, actor, target) => allowed(() => home.setRole(copy(record), actor, target, 'moderator')),
    client.canSetRole,
    ['owner>admin', 'admin>mod', 'admin>plain'],
    ['admin>admin2', 'admin>owner', 'mod>plain', 'owner>outsider', 'owner>banned', 'owner>owner'],
  ],
  'set a tag': [
    home.canSetTag,
    client.canSetTag,
    ['owner>owner', 'admin>admin', 'admin>mod', 'plain>plain'],
    ['mod>mod', 'admin>admin2', 'admin>owner', 'owner>outsider', 'plain>mod'],
  ],
  'hand the room over': [
    (record, actor, target) => allowed(() => home.transferOwner(copy(record), actor, target, 1)),
    client.canTransfer,
    ['owner>plain', 'owner>admin'],
    ['owner>banned', 'owner>outsider', 'owner>owner', 'admin>plain'],
  ],
};

for (const [deed, [atHome, byView, may, mayNot]] of Object.entries(DEEDS)) {
  test(`both sides agree who may ${deed}`, () => {
    const pairs = USERS.flatMap((actor) => USERS.map((target) => [actor, target] as const));
    for (const [name, record] of Object.entries(ROOMS)) {
      const view = viewFor(record, record.owner);
      for (const [actor, target] of pairs) {
        const decided = atHome(record, actor, target);
        assert.equal(byView(view, actor, target), decided, `${name}: ${actor}>${target}`);
        const pair = `${actor}>${target}`;
        if (name === 'group' && may.includes(pair)) assert.ok(decided, pair);
        if (name === 'group' && mayNot.includes(pair)) assert.ok(!decided, pair);
      }
    }
  });
}

test('who is in no more is told why he cannot write', () => {
  const record = { ...ROOMS.group, privacy: 'private' } as home.RoomRecord;
  const codes = ['outsider', 'banned'].map((user) => client.composerState(viewFor(record, user), user).code);
  assert.deepEqual(codes, ['not-member', 'banned']);
});
