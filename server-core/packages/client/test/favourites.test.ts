/*
 * Checks how two copies of saved messages and folders become one. `favNorm` brings a host's
 * message into the common form; `favMerge` takes the local state first and the remote second, and
 * returns the merged lists, the remaining tombstones and a flag for each side that is out of date.
 * Both are called detached from the class, so they have to work without a receiver.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client';

const { favMerge, favNorm } = TarveskClient;
const DAY = 86_400_000;
const NOW = Date.now();

test('one form for the messages of all hosts', () => {
  const att = { mediaId: 'm', data: 'x', uri: 'y', _b64: 'z', favOwn: true };
  // An empty folder id disappears while an empty text stays, and the attachment loses `data`,
  // `uri` and `_b64`.
  assert.deepEqual(favNorm({ msgId: 'a', mine: false, at: 5, text: '', attachment: att, folderId: '' }), {
    ...{ id: 'a', dir: 'in', ts: 5, text: '', kind: 'att' },
    att: { mediaId: 'm', favOwn: true },
  });
  assert.deepEqual([favNorm(null), favNorm({ text: 'x' })], [null, null]);
});

/** The one message that comes out of two copies. */
const joined = (remote: object, local: object) =>
  favMerge({ msgs: [{ id: 'a', ts: 1, ...local }] }, { msgs: [{ id: 'a', ts: 1, ...remote }] }).msgs[0];

// Edits, moves and files are settled separately, so one result may draw on both sides: the text
// edited at 9 is remote, the folder moved at 2 is local. A missing folder wins if it has the later
// `movedAt`; with no move on either side, the existing folder is kept.
for (const [name, remote, local, expected] of [
  ['the later edit wins', { text: 'r', editedAt: 5 }, { text: 'l', editedAt: 9 }, { text: 'l' }],
  [
    'of equal edits the remote one wins',
    { text: 'r', editedAt: 5 },
    { text: 'l', editedAt: 5 },
    { text: 'r' },
  ],
  ['either folder is kept', { text: 'r' }, { folderId: 'f' }, { text: 'r', folderId: 'f' }],
  [
    'the later move wins over a later edit',
    { text: 'r', editedAt: 9, folderId: 'a', movedAt: 1 },
    { text: 'l', folderId: 'b', movedAt: 2 },
    { text: 'r', folderId: 'b', movedAt: 2 },
  ],
  [
    'what was taken out of its folder stays out',
    { text: 'r', folderId: 'a' },
    { text: 'r', movedAt: 2 },
    { text: 'r', movedAt: 2 },
  ],
  [
    'a drive copy that one side has is kept',
    { att: { mediaId: 'r' } },
    { att: { mediaId: 'l', drive: { createdAt: 1 } } },
    { att: { mediaId: 'r', drive: { createdAt: 1 } } },
  ],
  [
    'a file that was stored anew replaces its lost copy',
    { att: { mediaId: 'r', drive: { createdAt: 1 } } },
    { att: { mediaId: 'l', drive: { createdAt: 2 } } },
    { att: { mediaId: 'r', drive: { createdAt: 2 } } },
  ],
  [
    'an own copy of the file wins',
    { att: { mediaId: 'r', _origin: 'x.org', drive: { createdAt: 1 } } },
    { att: { mediaId: 'own', favOwn: true } },
    { att: { mediaId: 'own', favOwn: true, drive: { createdAt: 1 } } },
  ],
  [
    'an own copy lies at home, whatever the other side says',
    { att: { mediaId: 'own', favOwn: true } },
    { att: { mediaId: 'l', _origin: 'x.org', origin: 'x.org' } },
    { att: { mediaId: 'own', favOwn: true } },
  ],
] as const) {
  test(`two copies of a message: ${name}`, () => {
    const { id, dir, ts, kind, editedAt, ...rest } = joined(remote, local) ?? {};
    assert.deepEqual(rest, expected);
  });
}

// A message saved after its deletion returns and removes the tombstone. At 181 days a tombstone
// has expired, so even a message saved before the deletion returns.
for (const [name, deletedAt, ts, isThere, tombstones] of [
  ['deleted after it was saved', NOW - 5, NOW - 9, false, 1],
  ['saved again after that', NOW - 9, NOW - 5, true, 0],
  ['deleted half a year ago', NOW - 181 * DAY, NOW - 182 * DAY, true, 0],
] as const) {
  test(`a message that one device still has: ${name}`, () => {
    // A name that would change every object, were it used as a plain key.
    const deleted = JSON.parse(`{"__proto__": ${deletedAt}}`);
    const merged = favMerge({ msgs: [{ id: '__proto__', ts }] }, { deleted });
    // The key is counted if it is stored as an own property, which plain assignment to `__proto__`
    // on an ordinary object would not create.
    assert.deepEqual([merged.msgs.length, Object.keys(merged.deleted).length], [Number(isThere), tombstones]);
  });
}

test('folders: the later change wins, and a deleted one stays away', () => {
  const remote = {
    favFolders: [{ id: 'a', name: 'old', updatedAt: 1, icon: 'i' }],
    deletedFolders: { b: NOW },
  };
  const local = {
    favFolders: [
      { id: 'b', updatedAt: NOW + 1 },
      { id: 'a', name: 'new', updatedAt: 2 },
    ],
  };
  // Folder b stays deleted although its change at NOW + 1 is later than the deletion, unlike a
  // message saved again. Folder a takes the later name yet keeps the icon that just the remote
  // copy has.
  const { favFolders } = favMerge(local, remote);
  assert.deepEqual(favFolders, [{ id: 'a', name: 'new', updatedAt: 2, icon: 'i' }]);
});

test('each side learns whether it has to change', () => {
  const [a, b] = [
    { id: 'a', ts: 1 },
    { id: 'b', ts: 2 },
  ];
  const changes = (local: object[], remote: object[] | null) => {
    const { localChanged, remoteChanged } = favMerge({ msgs: local }, remote && { msgs: remote });
    return [localChanged, remoteChanged];
  };
  assert.deepEqual(changes([a, b], [a, b]), [false, false]);
  // The messages are the same, but the local list is out of time order, and that alone counts as a
  // change.
  assert.deepEqual(changes([b, a], [a, b]), [true, false]);
  assert.deepEqual(changes([a], null), [false, true]);
  const anew = { ...a, att: { drive: { createdAt: 2 } } };
  assert.deepEqual(changes([anew], [{ ...a, att: { drive: { createdAt: 1 } } }]), [false, true]);
});
