/*
 * Runs the storage manager against real folders and compares what it answers with what lies on the
 * disk. Tests make their managers through a helper that works in a fresh temporary folder, reads a
 * clock the tests move by hand, and remembers each manager so that it can be closed at the end.
 * Opening a second manager on the same folder while the first is still open stands for a restart
 * after a crash, as nothing was wound up. Where a failing or full disk is needed, the tests pass
 * their own figure for free space or replace methods of node:fs, of a file handle or of the index.
 * The distributed drive is played by a small fetch function and by descriptors that are noted
 * directly in the index.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import fs, {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { open as openFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { blobFile } from '../../src/storage/core.ts';
import {
  COLD_CHUNK,
  type ColdDescriptor,
  foreignId,
  INDEX_FILE,
  piecesOf,
  StorageManager,
  type StorageOptions,
  serverOwner,
} from '../../src/storage/index.ts';
import { tagOf } from '../../src/storage/tags.ts';
import { total } from '../steps.ts';

/**
 * Given to assert.throws and assert.rejects as a pattern: status and code must be equal, while the
 * expression is tested against the message. An error with the right text but another status
 * therefore still fails.
 */
const FULL = { status: 413, code: 'storage-full', message: /^Хранилище сервера заполнено/ };
/**
 * A file above the whole limit gets this text and not that of FULL, since no deletion could make
 * it fit.
 */
const TOO_LARGE = /Файл больше общего лимита хранилища/;

let root: string;
/**
 * Milliseconds. Managers read it through a closure at each call, so moving it also moves the time
 * for those already open.
 */
let clock: number;
let opened: StorageManager[];

/**
 * The options are spread last, so a test can replace even the folders and the clock. Calling it
 * again without closing the former manager leaves two of them on one folder, which is how the
 * tests look at what has really reached the disk.
 */
function open(options: StorageOptions = {}): StorageManager {
  const storage = new StorageManager({ paths: [join(root, 'a')], now: () => clock, ...options });
  opened.push(storage);
  return storage;
}
const bytes = (text: string) => Buffer.from(text);
/**
 * An id without an entry gives a path that does not exist instead of a type error here, so the
 * read that follows is what fails.
 */
const fileOf = (storage: StorageManager, id: string) => blobFile(id, storage.index.get(id) ?? { path: '' });
/**
 * Gives undefined when the manager says that it has no copy here, but throws when it claims one
 * and the file is gone. The two cases must not look alike in a test.
 */
const read = (storage: StorageManager, id: string) =>
  storage.isLocal(id) ? readFileSync(fileOf(storage, id), 'utf8') : undefined;
const inFolder = (folder = 'a') => readdirSync(join(root, folder)).filter((name) => name.endsWith('.blob'));
/**
 * The file named reserve may lie in the same folder without being an upload, so it is left out.
 */
const unfinished = (folder = 'a') =>
  readdirSync(join(root, folder, 'tmp')).filter((name) => name !== 'reserve');
/**
 * The time 1 is less than a day before the clock's start of 1,000,000, so the copy on the drive
 * still counts as confirmed recently. Tests that need another age override it.
 */
const descriptor = (size: number): ColdDescriptor => ({
  chunks: [{ id: 'chunk', n: '00' }],
  bytes: size,
  at: 1,
  pin: null,
  ep: 'https://node.example',
});
/** The file is on the distributed drive as well, and its copy here stays. */
function markCold(storage: StorageManager, id: string, cold: ColdDescriptor): void {
  const entry = storage.index.get(id);
  if (entry) storage.settleCold([{ id, entry, cold, leaves: false }]);
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarvesk-media-'));
  // The start is not zero, so the small times in the descriptors lie in the past.
  clock = 1_000_000;
  opened = [];
});

afterEach(() => {
  // Closing comes before the folder is deleted. Some tests have closed their manager already, so
  // close has to bear being called again.
  for (const storage of opened) storage.close();
  rmSync(root, { recursive: true });
});

test('a blob is found after a restart with its nonce, type and tags', async () => {
  // The ids are names that plain objects inherit, so a lookup that does not keep to its own
  // entries would find something for toString too. The hex text has mixed case and gives 3 bytes,
  // and the type of 9999 characters comes back empty instead of making the file fail.
  await open().put('constructor', {
    ciphertext: 'C0ffee',
    nonce: 'aa',
    mime: 'm'.repeat(9999),
    room: '!abcd:x.org',
    rdd: 3,
  });
  const storage = open();
  assert.equal(readFileSync(fileOf(storage, 'constructor'), 'hex'), 'c0ffee');
  assert.deepEqual(storage.metaOf('constructor'), {
    nonce: 'aa',
    mime: '',
    bytes: 3,
    room: '!abcd:x.org',
    rdd: 3,
    dm: null,
    keep: false,
  });
  assert.equal(storage.has('toString'), false);
  assert.equal(storage.remove('constructor'), true);
  assert.equal(storage.remove('constructor'), false);
  assert.deepEqual(inFolder(), []);
});

test('a chat with many files goes in steps', async () => {
  const storage = open();
  const ids = Array.from({ length: 50 }, (_, n) => `file${n}`);
  for (const id of ids) storage.putRaw(id, Buffer.from('x'));
  const removing = storage.removeAll([...ids, 'nobody has it']);
  // Checked before anything is awaited: the call itself has removed 20 of the 50 files and then
  // let go of the thread. The unknown id at the end is not counted, so the result is 50 and not
  // 51.
  assert.equal(storage.count, 30, 'others have their turn');
  assert.equal(await removing, 50);
  assert.deepEqual(inFolder(), []);
});

test('whoever knows the id of a file takes away only his own, and those of his direct chats', async () => {
  const storage = open();
  const [ann, bob, eve] = ['ann:x.org', 'bob:y.org', 'eve:x.org'];
  const room = '!abcd:x.org';
  const put = (id: string, meta: object) => storage.put(id, { ciphertext: 'ab', ...meta });
  await put('avatar', { owner: ann });
  await put('post', { owner: ann, room });
  await put('photo', { owner: ann, dm: [ann, bob] });
  await put('old-post', { room });
  // The copy belongs to eve although the photo is ann's. Below, that lets eve delete the copy and
  // leaves her without power over the photo.
  await storage.copyBlob('photo', 'copy', {}, eve);
  const ids = ['avatar', 'post', 'photo', 'old-post', 'copy'];
  const left = async (who: string) => {
    await storage.removeAll(ids, who);
    // A new manager reads the index from the disk for each id, so a deletion that was only made in
    // memory would show.
    return ids.filter((id) => open().has(id));
  };
  assert.deepEqual(await left('dan:x.org'), ids);
  assert.deepEqual(await left(eve), ids.slice(0, 4));
  // The photo is ann's, but bob is the other member of that direct chat, so his request removes it
  // as well. The post in the room stays, since it is ann's and a room gives him no such right.
  assert.deepEqual(await left(bob), ['avatar', 'post', 'old-post']);
  // A file that was stored without an owner belongs to nobody who asks, so old-post outlives each
  // of the four requests.
  assert.deepEqual(await left(ann), ['old-post']);
});

test('an id that could leave the folder is refused, and so is damaged hex text', async () => {
  const storage = open();
  // 129 characters is one more than allowed, and the id of 128 further down passes. Since an id
  // becomes part of a file name, separators and dots must be refused before a path is built from
  // it.
  for (const id of ['__proto__', 'x'.repeat(129), 'a/b', 'a.b', '', '..']) {
    assert.throws(() => storage.putRaw(id, bytes('x')), /Недопустимый id файла/, id);
    await assert.rejects(storage.putStream(id, Readable.from([bytes('x')])), /Недопустимый id файла/, id);
  }
  // Buffer.from stops at the first bad hex pair without an error, so these texts would otherwise
  // be stored cut short.
  for (const ciphertext of ['abc', 'abzz', 'ab cd']) await assert.rejects(storage.put('x', { ciphertext }));
  assert.equal(storage.putRaw('x'.repeat(128), bytes('x')), 'x'.repeat(128));
  assert.equal(storage.count, 1);
});

test('only what became a file counts as brought', async () => {
  let brought = 0;
  const add = (_payer: unknown, bytes: number) => {
    brought += bytes;
  };
  const roomForPeers = () => ({ free: 0, total: 0 });
  const storage = open({ intake: { hasRoom: () => true, roomForPeers, add } });
  for (const [id, expected] of [
    ['..', 0],
    ['film', 3],
  ] as const) {
    // The bytes count as soon as the part arrives, 3 here. Finishing under the id '..' fails and
    // has to take the 3 back, which gives 0; finishing as film leaves them at 3. The second round
    // starts from that 0, so a missing correction would also show there as 6.
    await storage.appendChunk('ab', [bytes('xyz')], 'ann:x.org');
    assert.equal(brought, 3);
    await storage.finishUpload(id, 'ab', {}, 'ann:x.org').catch(() => {});
    assert.equal(brought, expected, id);
  }
});

test('a message takes no files along that another member has sent under the same id', async () => {
  const storage = open();
  const room = '!abcd:x.org';
  await storage.put('photo', { ciphertext: 'aa', owner: 'ann:x.org', room, msg: 'm' });
  // The room and message match, but the sender does not, so the file must stay.
  storage.removeOfMessage(room, 'm', 'eve:x.org');
  assert.equal(storage.has('photo'), true);
  // The user's uploads that are still on their way are deleted as well, and nobody else's.
  const isGone = (origin: string) =>
    storage.removals.hasMessage(foreignId('photo', origin), { room, msg: 'm' });
  // Eve is on x.org, so the deletion is remembered for a copy that may still arrive from there,
  // but not for one from y.org.
  assert.deepEqual(['x.org', 'y.org'].map(isGone), [true, false]);
  // Homeservers of older releases name the chat, but not the message.
  storage.addChats('photo', [{ room }]);
  storage.removeOfMessage(room, 'm', 'ann:x.org');
  assert.equal(storage.has('photo'), false);
});

test('files leave the last room on their disk to messages, and to whoever takes some away', async () => {
  // 64 MiB is the part that uploads may not touch, which leaves 8 bytes in the first folder. The
  // part of 8 bytes just fits and the one of 9 is refused, while the same 9 bytes find room in the
  // other folder.
  const free = { [join(root, 'a')]: 64 * 1024 ** 2 + 8, [join(root, 'b')]: 1e12 };
  // The question is about a folder inside the storage folder, so the figure is looked up by its
  // parent. An unknown folder has no room at all, so a wrong lookup would fail the test and not
  // pass it by chance.
  const freeIn = (folder: string) => free[dirname(folder)] ?? 0;
  const [storage, elsewhere] = [open({ freeIn }), open({ freeIn, paths: [join(root, 'b')] })];
  await storage.appendChunk('ab', [bytes('x'.repeat(8))], 'ann:x.org');
  await assert.rejects(storage.appendChunk('cd', [bytes('x'.repeat(9))], 'ann:x.org'), FULL);
  await elsewhere.appendChunk('cd', [bytes('x'.repeat(9))], 'ann:x.org');
});

test('while one disk has room, no other that is full or gone refuses a file', async () => {
  const paths = ['full', 'gone', 'large'].map((name) => join(root, name));
  const [, gone = '', large = ''] = paths;
  let free = 1e12;
  const freeIn = (folder: string) => {
    // Asking about a lost disk throws, and this must count against that disk alone. The first disk
    // answers with 1 MB, less than the part that is kept back, so both halves of the film can only
    // go to the third.
    if (folder.startsWith(gone)) throw new Error('ENOENT');
    return folder.startsWith(large) ? free : 1e6;
  };
  const before = open({ paths, freeIn });
  before.putRaw('old', bytes('x'));
  await before.appendChunk('ab', [bytes('fi')], 'ann:x.org');
  before.close();
  const storage = open({ paths, freeIn });
  rmSync(gone, { recursive: true });
  // With a plain file in its place the folder cannot even be made again, so the manager has to go
  // on without it.
  writeFileSync(gone, 'nothing can be made here');
  await storage.appendChunk('ab', [bytes('lm')], 'ann:x.org');
  // The film takes most of this disk, and would not fit on the other one.
  free = 1e5;
  await storage.finishUpload('film', 'ab', {}, 'ann:x.org');
  assert.deepEqual([read(storage, 'film'), dirname(fileOf(storage, 'film'))], ['film', large]);
});

test('a disk that is read-only, or has no names left for files, leaves new ones to another', (t) => {
  const names = ['read-only', 'used-up', 'small'];
  const storage = open({ paths: names.map((name) => join(root, name)) });
  const { accessSync } = fs;
  // The manager was opened before this, so its folders were made with the real functions. From
  // here on only the check for writing fails, and only in one folder.
  t.mock.method(fs, 'accessSync', (path: string, mode?: number) => {
    if (path.endsWith('read-only') && mode === fs.constants.W_OK) throw new Error('EROFS');
    accessSync(path, mode);
  });
  t.mock.method(fs, 'statfsSync', (path: string) => {
    // Free blocks and free names for files. The first two disks seem far larger, but have 3 names
    // left; the last has about 400 MB and plenty of names, so choosing by bytes alone would pick
    // wrongly.
    const [bavail, ffree] = path.includes('small') ? [1e5, 1e6] : [1e9, 3];
    return { bavail, bsize: 4096, files: 1e6, ffree };
  });
  // Modules that import single names from node:fs keep their own bindings. Without this call they
  // would go on using the real functions, and without the second one after the test they would
  // keep the replaced ones.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  storage.putRaw('photo', bytes('photo'));
  assert.deepEqual(names.map(inFolder), [[], [], ['photo.blob']]);
});

test('a full storage refuses with its text, deletes nothing and asks once for room', async () => {
  const storage = open({ maxBytes: 10 });
  let asked = 0;
  storage.onPressure = () => asked++;
  assert.throws(() => storage.putRaw('big', bytes('x'.repeat(11))), TOO_LARGE);
  storage.putRaw('old', bytes('x'.repeat(10)));
  assert.throws(() => storage.putRaw('new', bytes('y')), FULL);
  // The file of 11 bytes could not fit in an empty storage either, so asking for room would be
  // pointless. Only the refusal of the one byte has asked.
  assert.equal(asked, 1);
  await assert.rejects(storage.putStream('new', Readable.from([bytes('y')])), FULL);
  await assert.rejects(storage.appendChunk('ab', [bytes('y')]), FULL);
  // A limit below what is stored already deletes nothing; the 10 bytes stay readable under a limit
  // of 5.
  storage.setMaxBytes(5);
  assert.equal(read(storage, 'old'), 'x'.repeat(10));
  assert.deepEqual([inFolder(), unfinished()], [['old.blob'], []]);
  // A limit that is not a number must not turn the comparisons off, since each one with NaN is
  // false. The default of 5 GiB takes its place.
  assert.equal(open({ maxBytes: Number.NaN }).maxBytes, 5 * 1024 ** 3);
});

test('a file that fits on the disk, but not its line in the index, finds a full storage too', async (t) => {
  const storage = open();
  // By now the bytes are on the disk, so the failure has to be translated into the same refusal
  // and the file taken away again.
  t.mock.method(storage.index, 'announce', () => {
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
  });
  await assert.rejects(storage.put('new', { ciphertext: 'ab' }), FULL);
  assert.deepEqual([storage.has('new'), inFolder()], [false, []]);
});

test('only cached copies make room, the longest unread first', () => {
  const storage = open({ maxBytes: 30 });
  for (const id of ['plain', 'read', 'unread']) storage.putRaw(id, bytes('x'.repeat(10)));
  for (const id of ['read', 'unread']) markCold(storage, id, descriptor(10));
  // All copies were last used at the same time until now. The later touch makes read the newer of
  // the two that may go, while plain has no copy elsewhere and is no candidate.
  clock += 5;
  storage.touch('read');
  storage.putRaw('new', bytes('y'.repeat(10)));
  // The method is handed to map without its object, so it has to stay bound to the manager.
  assert.deepEqual(['plain', 'read', 'unread'].map(storage.isLocal), [true, true, false]);
  assert.deepEqual(inFolder().sort(), ['new.blob', 'plain.blob', 'read.blob']);
  // Three files of 10 bytes are here. The fourth has an entry but no copy on this disk, so it
  // counts in count, coldBytes and coldCount, but not in usedBytes. Only read is both here and on
  // the drive.
  const { usedBytes, count, coldBytes, coldCount, cachedCount } = storage.stats();
  assert.deepEqual([usedBytes, count, coldBytes, coldCount, cachedCount], [30, 4, 20, 2, 1]);
});

test('files of other homeservers find no more room once the storage says so, and those on the drive give way', () => {
  const storage = open({ maxBytes: 100 });
  const send = (name: string) => storage.putRaw(foreignId(name, 'far.test'), bytes('x'.repeat(10)));
  const names = ['a', 'b', 'c', 'd', 'e'];
  names.forEach(send);
  // Five files of 10 bytes are half of the limit, yet other homeservers have used up what is
  // theirs, so the figure is about them and not about the whole disk.
  assert.equal(storage.percentFull(), 100);
  assert.throws(() => send('more'), FULL);
  for (const name of names) markCold(storage, foreignId(name, 'far.test'), descriptor(10));
  assert.equal(storage.percentFull(), 0);
  storage.putRaw('own', bytes('x'.repeat(40)));
  assert.equal(storage.percentFull(), 40);
  for (const name of ['f', 'g', 'h', 'i']) send(name);
  // The 40 own bytes and 40 new ones make 80 percent, as cached copies do not count. The disk
  // holds 100 bytes, because only three of the five cached copies had to go: 50 + 40 + 40 is 130.
  assert.deepEqual([storage.percentFull(), storage.totalBytes()], [80, 100]);
  send('j');
  assert.throws(() => send('more'), FULL);
});

test('a cached copy that is read again is spared as long as there are others', () => {
  const storage = open({ maxBytes: 40 });
  for (const id of ['a', 'b', 'c', 'd']) {
    // Each file gets a time of its own, so the order in which they go is certain.
    clock++;
    storage.putRaw(id, bytes('x'.repeat(10)));
    markCold(storage, id, descriptor(10));
  }
  const dropped = () => ['a', 'b', 'c', 'd'].filter((id) => !storage.isLocal(id));
  storage.putRaw('first', bytes('y'.repeat(10)));
  assert.deepEqual(dropped(), ['a']);
  clock++;
  storage.touch('b');
  storage.putRaw('second', bytes('y'.repeat(10)));
  assert.deepEqual(dropped(), ['a', 'c']);
  // The storage holds first, second, b and d, 10 bytes each. 20 more need both cached copies, so
  // having been read again no longer saves b, and afterwards there is nothing left that may go.
  storage.putRaw('third', bytes('y'.repeat(20)));
  assert.deepEqual(dropped(), ['a', 'b', 'c', 'd']);
  assert.throws(() => storage.putRaw('fourth', bytes('y')), FULL);
});

test('a copy counts as the last one when for a day nobody has said that the drive has it', () => {
  const storage = open({ maxBytes: 10 });
  storage.putRaw('old', bytes('x'.repeat(10)));
  markCold(storage, 'old', { ...descriptor(10), at: clock });
  // Exactly one day is already too long. The entry still says that the drive has the file, but
  // deleting the copy here could lose it, so the new file is refused.
  clock += 86_400_000;
  assert.throws(() => storage.putRaw('new', bytes('y')), FULL);
  assert.equal(open().isLocal('old'), true);
});

test('parts in any order become one blob', async () => {
  const storage = open({ paths: [join(root, 'a'), join(root, 'b')] });
  storage.putRaw('first', bytes('x'));
  // The id loses its signs other than letters and digits, so AB-c_d and ABcd are one upload. Four
  // bytes at position 4 give a size of 8 before the beginning has arrived.
  await storage.writeChunkAt('AB-c_d', 4, [bytes('late')]);
  assert.equal(storage.tmpSize('ABcd'), 8);
  await storage.writeChunkAt('ABcd', 0, [bytes('soon')]);
  await storage.appendChunk('ABcd', [bytes('!')]);
  assert.equal(await storage.finishUpload('m1', 'ABcd', { nonce: 'aa' }), 'm1');
  assert.equal(read(storage, 'm1'), 'soonlate!');
  // The first folder holds a file already, so the new one goes to the empty second folder.
  assert.equal(fileOf(storage, 'm1'), join(root, 'b', 'm1.blob'));
  await assert.rejects(storage.finishUpload('m2', 'other'), /Нет данных загрузки/);
});

test('a part that the disk does not keep is not answered as received', async (t) => {
  const storage = open();
  // The class of file handles is not exported, so one is opened on this very file just to reach
  // its prototype. A method replaced there affects handles opened later as well.
  await using file = await openFile(import.meta.filename);
  const { mock } = t.mock.method(Object.getPrototypeOf(file), 'datasync', async () => {
    throw new Error('the disk is gone');
  });
  await assert.rejects(storage.writeChunkAt('aa', 0, [bytes('x')]), /gone/);
  mock.restore();
  // The failed attempt must not block the upload: the same part can be sent again at the same
  // position.
  await storage.writeChunkAt('aa', 0, [bytes('x')]);
  assert.equal(await storage.finishUpload('m', 'aa'), 'm');
});

test('uploads of different ids and different users never meet', async () => {
  const storage = open();
  // The sizes run from 1 to 5, so two uploads that share a file would show a wrong number. The ids
  // cover letters that are not hex digits, one id with two owners, and the same id without an
  // owner.
  const uploads = [['xyz'], ['uvw'], ['ab', 'a:x'], ['ab', 'b:x'], ['ab']] as const;
  for (const [position, [id, owner]] of uploads.entries())
    await storage.appendChunk(id, [bytes('x'.repeat(position + 1))], owner);
  for (const [position, [id, owner]] of uploads.entries())
    assert.equal(storage.tmpSize(id, owner), position + 1);
  storage.abortUpload('ab', 'a:x');
  assert.equal(storage.tmpSize('ab', 'b:x'), 4);
});

test('asked again, a finished upload gives the same file, also after a restart; an abort takes it away', async () => {
  let storage = open();
  await storage.appendChunk('ab', [bytes('data')], 'a:x');
  // The name has to be noted now, as finishing takes the part away. It is needed below to put the
  // leftover back.
  const [part = ''] = unfinished();
  // Both calls start before either ends and ask for different ids. The first decides, and the
  // second gets its answer instead of an error about missing data.
  const both = [storage.finishUpload('m1', 'ab', {}, 'a:x'), storage.finishUpload('m2', 'ab', {}, 'a:x')];
  assert.deepEqual(await Promise.all(both), ['m1', 'm1']);
  // The homeserver may have ended before it deleted this file.
  writeFileSync(join(root, 'a', 'tmp', part), 'data');
  storage = open();
  // The leftover is recognised as part of an upload that has ended, so it does not count as a new
  // beginning.
  assert.equal(storage.tmpSize('ab', 'a:x'), 0);
  storage.checkUpload('ab', 4, 'a:x');
  assert.equal(await storage.finishUpload('m3', 'ab', {}, 'a:x'), 'm1');
  // The same upload id from another user names another upload, so m1 must survive this abort. The
  // owner's own abort below deletes the finished file, and its answer is forgotten with it.
  await storage.abortUpload('ab', 'b:x');
  assert.equal(storage.has('m1'), true);
  await storage.abortUpload('ab', 'a:x');
  assert.equal(storage.count, 0);
  await assert.rejects(storage.finishUpload('m4', 'ab', {}, 'a:x'), /Нет данных загрузки/);
});

/**
 * Whole blocks of 4096 bytes, since unfinished uploads are counted by the room they take on the
 * disk and not by their length.
 */
const blocks = (count: number) => [bytes('x'.repeat(count * 4096))];

test('unfinished uploads stay within the limit and expire after a day', async () => {
  const maxBytes = 10 * 4096;
  const storage = open({ maxBytes });
  await assert.rejects(storage.writeChunkAt('aa', maxBytes, blocks(1)), TOO_LARGE);
  await assert.rejects(storage.writeChunkAt('aa', Number.NaN, blocks(1)));
  // The part ends at block 10, but only 6 blocks are written and the gap before them costs
  // nothing. So 5 more are too many, 6 + 5 being 11, while 2 more fit.
  await storage.writeChunkAt('aa', 4 * 4096, blocks(6));
  await assert.rejects(storage.appendChunk('bb', blocks(5)), FULL);
  await storage.appendChunk('bb', blocks(2));

  const [file = ''] = unfinished().filter((name) => name.startsWith('aa'));
  // The file system stamps files with the real time, so the clock has to follow it here. Only aa
  // is set back by 25 hours; utimes takes seconds, hence the division.
  clock = Date.now();
  utimesSync(join(root, 'a', 'tmp', file), 0, clock / 1000 - 25 * 3600);
  storage.expireUploads();
  assert.deepEqual([storage.tmpSize('aa'), storage.tmpSize('bb')], [0, 2 * 4096]);
  // With aa gone, 2 + 8 blocks fill the limit exactly. The manager opened next finds these parts
  // on the disk and has no room for even one byte, so a restart does not forget them.
  await storage.appendChunk('bb', blocks(8));
  await assert.rejects(open({ maxBytes }).appendChunk('cc', [bytes('x')]), FULL);
});

test('neither one user nor other homeservers take all room with what they begin', async () => {
  const storage = open({ maxBytes: 200 * 4096 });
  const begin = (id: number, owner: string, data = [bytes('x')]) => storage.appendChunk(`${id}`, data, owner);
  // A single byte takes a whole block, so these hundred uploads hold 100 of the 200 blocks.
  for (let id = 0; id < 100; id++) await begin(id, 'eve:x');

  const copy = foreignId('film', 'evil.test');
  storage.putRaw(copy, bytes('x'.repeat(60 * 4096)));
  // 100 blocks of eve and 60 of the copy leave 40, so 41 are refused, whether they come as an
  // upload or as a finished file.
  await assert.rejects(begin(0, serverOwner('evil.test'), blocks(41)), FULL);
  assert.throws(() => storage.putRaw(foreignId('more', 'evil.test'), bytes('x'.repeat(41 * 4096))), FULL);
  for (let id = 0; id < 40; id++) await begin(id, 'ann:x');
  // 100 + 60 + 40 blocks are the whole limit, so the next upload of one byte finds nothing.
  await assert.rejects(begin(40, 'ann:x'), FULL);
});

test('who fills the storage leaves room for everybody else', async () => {
  const KB = 1000;
  const storage = open({ maxBytes: 10_000 * KB });
  let sent = 0;
  const send = (owner: string, size: number) => {
    // A counter as eight hex digits, so no two uploads share an id and go on with each other's
    // data.
    const upload = (++sent).toString(16).padStart(8, '0');
    // The owner name of a homeserver starts with a word and a space, 7 characters, and the rest is
    // its name. Files of homeservers need a foreign id to be counted as such.
    const id = owner.startsWith('server ') ? foreignId(`f${sent}`, owner.slice(7)) : `f${sent}`;
    const storing = storage.appendChunk(upload, [Buffer.alloc(size)], owner);
    return storing.then(() => storage.finishUpload(id, upload, {}, owner));
  };
  /** How many bytes the user can send until the storage refuses. */
  async function fill(owner: string, size: number): Promise<number> {
    // A size is added only after the file was taken, so the result leaves out the refused one. An
    // error other than a full storage fails the test instead of ending the loop.
    for (let taken = 0; ; taken += size) {
      try {
        await send(owner, size);
      } catch (error) {
        assert.equal((error as { code?: string }).code, 'storage-full');
        return taken;
      }
    }
  }
  const most = await fill(serverOwner('evil.test'), 200 * KB);
  assert.ok(most >= 4000 * KB, 'alone, a homeserver has nearly all that is there for others');
  await send(serverOwner('honest.test'), 100 * KB);
  await send('ann', 200 * KB);
  assert.ok((await fill('eve', 200 * KB)) >= 4000 * KB);
  // Large files stop fitting while small gaps are left. Filling again in steps of 2 KB uses up
  // what remains to eve, and ann and the honest homeserver must still get their 20 KB.
  await fill('eve', 2 * KB);
  await send('ann', 20 * KB);
  await send(serverOwner('honest.test'), 20 * KB);
  // Uploading in parts is not the only way in. Storing hex text and copying a file must hold eve
  // to the same limit.
  await assert.rejects(storage.put('hex', { ciphertext: 'ab', owner: 'eve' }), FULL);
  const [[own = ''] = []] = storage.index;
  await assert.rejects(storage.copyBlob(own, 'copy', {}, 'eve'), FULL);
  // Nothing is deleted in between; 25 hours alone are enough for eve to be let in again.
  clock += 25 * 3_600_000;
  await send('eve', 100 * KB);
  await storage.removeAll(Array.from(storage.index, ([id]) => id));
  await fill('eve', 100 * KB);
  assert.ok(storage.totalBytes() > 9800 * KB, 'whoever is the only one with files may have all');
});

test('who reads many files at once, by many names, keeps nobody else waiting', async () => {
  const storage = open();
  await storage.putStream('film', Readable.from([bytes('film')]));
  // Each reader has an address of its own but shares the network with 199 others. Taking turns by
  // the full name would put ann last of 201, so the shared part has to count as one.
  const flood = Array.from({ length: 200 }, (_, n) => ['network', `address ${n}`]);
  const order: string[] = [];
  const readers = await Promise.all([...flood, ['ann']].map((owner) => storage.openBlob('film', owner)));
  await Promise.all(
    readers.map((reader, at) =>
      reader?.read(Buffer.alloc(4), 0).then(() => void order.push(flood[at] ? 'flood' : 'ann')),
    ),
  );
  assert.ok(order.indexOf('ann') < 100, `after ${order.indexOf('ann')} others`);
  await Promise.all(readers.map((reader) => reader?.close()));
});

test('a stream that breaks or grows too large leaves the blob it would replace', async () => {
  const storage = open({ maxBytes: 20 });
  storage.putRaw('m1', bytes('old'), { nonce: 'aa' });
  const broken = Readable.from(
    (async function* () {
      yield bytes('half');
      throw new Error('connection lost');
    })(),
  );
  await assert.rejects(storage.putStream('m1', broken), /connection lost/);
  const endless = Readable.from(Array(100).fill(bytes('x'.repeat(10))));
  // The length of a stream is not known beforehand, so the refusal comes in the middle of writing,
  // with a part on the disk that has to go.
  await assert.rejects(storage.putStream('m1', endless), FULL);
  // The storage stops reading but leaves the stream open, so whoever owns it can still end it in
  // his own way.
  assert.equal(endless.destroyed, false);
  assert.deepEqual([read(storage, 'm1'), unfinished()], ['old', []]);

  await storage.putStream('m1', Readable.from([bytes('n'), bytes('ew')]), { nonce: 'bb' });
  assert.deepEqual([read(storage, 'm1'), storage.metaOf('m1')?.nonce], ['new', 'bb']);
});

test('replacing a blob removes its file in another folder and its copy on the drive', () => {
  const storage = open({ paths: [join(root, 'a'), join(root, 'b')] });
  const released: unknown[] = [];
  storage.onColdRemove = (chunks, _descriptor, id) => released.push([id, chunks]);
  storage.putRaw('m1', bytes('old'));
  markCold(storage, 'm1', descriptor(3));
  storage.putRaw('m1', bytes('newer'));
  // The first folder still held the old file when the new one chose its place, so the new one went
  // to the other. The old file has to be looked for in its own folder, not beside the new one.
  assert.deepEqual([inFolder('a'), inFolder('b')], [[], ['m1.blob']]);
  assert.deepEqual(released, [['m1', ['chunk']]]);
  assert.equal(storage.index.get('m1')?.cold, undefined);
});

test('a crash while a blob is stored or replaced leaves the old one or the new one whole', async () => {
  const storage = open();
  const left: string[] = [];
  // Copying the folder as it is at this moment gives what a restart would find. Each copy stays
  // untouched until the managers are opened on them at the end.
  const crash = () => {
    left.push(join(root, `crash${left.length}`));
    cpSync(join(root, 'a'), left.at(-1) ?? '', { recursive: true });
  };
  const { announce } = storage.index;
  let announced = '';
  // One copy is taken before and one after the index has been written to the disk. The later one
  // is remembered as the last state of the index that would survive a loss of power.
  storage.index.announce = async (...file) => {
    crash();
    await announce.apply(storage.index, file);
    crash();
    announced = left.at(-1) ?? '';
  };
  const { change } = storage;
  // The original still gets the manager as its object, and the copy is taken right after its
  // change, before the caller goes on.
  storage.change = (...work) => {
    const result = change.apply(storage, work) as never;
    crash();
    return result;
  };
  for (const version of ['old', 'newer'])
    await storage.putStream('m1', Readable.from([bytes(version)]), { nonce: version });
  // After a power cut the index may be as it was when it was last written to the disk.
  crash();
  // The files are from now, but the index is the older one, with the files that the database keeps
  // beside it under names that begin alike.
  for (const name of readdirSync(announced).filter((file) => file.startsWith(INDEX_FILE)))
    cpSync(join(announced, name), join(left.at(-1) ?? '', name));
  storage.putRaw('m1', bytes('last'), { nonce: 'last' });
  crash();
  const found = left.map((folder) => {
    const restarted = open({ paths: [folder] });
    assert.deepEqual(readdirSync(join(folder, 'tmp')), []);
    const blob = read(restarted, 'm1');
    // Each version has its own text as nonce, so an entry of one version with the bytes of another
    // cannot pass.
    assert.equal(blob, restarted.metaOf('m1')?.nonce);
    assert.equal(readdirSync(folder).includes('m1.blob'), blob !== undefined);
    return blob;
  });
  // If the replaced methods were no longer called, there would be few copies and the loop would
  // prove little.
  assert.ok(found.length > 10);
  // A set keeps the order of first appearance, so this also shows that the states follow each
  // other and that no half file was ever found.
  assert.deepEqual([...new Set(found)], [undefined, 'old', 'newer', 'last']);
});

test('files are found after their folder was moved or copied, whole ones and one on its last step', () => {
  const storage = open({ paths: [join(root, 'a'), join(root, 'b')] });
  for (const id of ['m1', 'm2', 'm3']) storage.putRaw(id, bytes(id));
  // The name under which a file waits before its last step holds the time it was stored. The chat
  // that is added one millisecond later must not keep the file from being found by that name.
  const staged = `m3.${storage.index.get('m3')?.at}.new`;
  clock++;
  storage.addChats('m3', [{ room: '!abcd:x.org', msg: 'm' }]);
  storage.close();
  renameSync(join(root, 'a', 'm3.blob'), join(root, 'a', 'tmp', staged));
  cpSync(join(root, 'a'), join(root, 'new'), { recursive: true });
  const moved = open({ paths: [join(root, 'new'), join(root, 'b')] });
  // The former folder goes before anything is read, so paths that still lead there would fail.
  rmSync(join(root, 'a'), { recursive: true });
  assert.deepEqual(
    ['m1', 'm2', 'm3'].map((id) => read(moved, id)),
    ['m1', 'm2', 'm3'],
  );
  // The three files of 2 bytes were spread by how full the folders were: m1 and m3 in the first,
  // m2 in the second.
  assert.deepEqual([...moved.bytesPerFolder().values()], [4, 2]);
});

test('files that moved with the data folder are found, though the settings still name the former one', () => {
  const storage = open();
  storage.putRaw('m1', bytes('m1'));
  storage.close();
  renameSync(join(root, 'a'), join(root, 'new'));
  assert.equal(read(open({ listFolder: join(root, 'new') }), 'm1'), 'm1');
});

test('files are found in whichever of the named folders an operator has put them, but none by half a copy', () => {
  const paths = ['a', 'b'].map((name) => join(root, name));
  const storage = open({ paths });
  for (const id of ['moved', 'away']) storage.putRaw(id, bytes(id));
  const [inA, inB] = ['moved', 'away'].map((id) => fileOf(storage, id)) as [string, string];
  storage.close();
  renameSync(inA, join(root, 'b', 'moved.blob'));
  renameSync(inB, join(root, 'other disk'));
  // Two of the four bytes, as a copy leaves them that was broken off. The size does not match the
  // entry, so this must not be taken for the file.
  writeFileSync(join(root, 'a', 'away.blob'), 'aw');
  // A whole start and end while the file is nowhere to be found. Its entry has to stay, or it
  // would be lost once its disk is back.
  open({ paths }).close();
  renameSync(join(root, 'other disk'), inB);
  const restarted = open({ paths });
  assert.deepEqual([read(restarted, 'moved'), read(restarted, 'away')], ['moved', 'away']);
  restarted.remove('moved');
  // The deletion has to follow the file to its new folder, and leave the other one there alone.
  assert.deepEqual(inFolder('b'), ['away.blob']);
});

test('a folder that holds other things too loses none of them', () => {
  const foreign = ['diploma.doc', 'film.part', 'notes.new'];
  mkdirSync(join(root, 'a', 'tmp'), { recursive: true });
  // The endings look like those of unfinished files, and the times are far older than a day. Only
  // the form of the whole name tells that they belong to somebody else.
  for (const name of foreign) {
    writeFileSync(join(root, 'a', 'tmp', name), 'x');
    utimesSync(join(root, 'a', 'tmp', name), 0, 0);
  }
  clock = Date.now();
  open();
  assert.deepEqual(unfinished().sort(), foreign);
});

test('a blob that cannot be indexed is not reported as stored, and an unreadable index ends the start', async (t) => {
  const storage = open();
  storage.putRaw('m1', bytes('old'));
  // The method is only watched at first and goes on working; single calls are made to fail below.
  // The call count is the number of the next call, so exactly that one throws.
  const { mock } = t.mock.method(storage.index, 'set');
  const failing = () =>
    mock.mockImplementationOnce(() => {
      throw new Error('the disk is gone');
    }, mock.callCount());
  failing();
  assert.throws(() => storage.putRaw('m1', bytes('newer')), /gone/);
  failing();
  await assert.rejects(storage.put('m2', { ciphertext: 'ab' }), /gone/);
  assert.equal(storage.totalBytes(), 3);
  // The old file was already being replaced when its entry failed, so it has to come back with its
  // bytes. The new file m2 leaves neither an entry nor a blob.
  assert.deepEqual([read(storage, 'm1'), storage.has('m2'), inFolder()], ['old', false, ['m1.blob']]);
  assert.deepEqual(
    Array.from(open().index, ([id]) => id),
    ['m1'],
  );
  const { file } = storage.index;
  for (const one of opened) one.close();
  rmSync(file);
  // A folder where the index should be cannot be opened. Starting with an empty index instead
  // would make all files look lost.
  mkdirSync(file);
  assert.throws(() => open(), /open/);
});

test('on a full disk what can leave it is found, and nobody is refused a deletion', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const storage = open();
  for (const id of ['m1', 'm2']) storage.putRaw(id, bytes(id), { room: '!abcd:x.org', msg: id });
  // The work is done inside a real transaction and then undone by the error, as on a disk that
  // runs full while it is written.
  const { mock } = t.mock.method(storage.index, 'transaction', (work: () => unknown) =>
    storage.index.database.transaction(() => {
      work();
      throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
    }),
  );
  storage.touch('m1');
  // The delay of -1 makes files due that were stored in this very millisecond, as the age must
  // exceed the delay.
  assert.equal(storage.groupDriveCandidates({ delayMs: -1 }).length, 2);
  assert.equal(storage.remove('m1'), true);
  storage.removeOfMessage('!abcd:x.org', 'm2');
  // The blobs are gone at once, which is what frees room, but their entries could not be removed,
  // so 2 + 2 bytes are still counted.
  assert.deepEqual([inFolder(), storage.totalBytes()], [[], 4]);
  mock.restore();
  // Once the database can write again, a timer makes up for the deletions, without a further call
  // from outside.
  t.mock.timers.tick(20_000);
  assert.deepEqual([[...storage.index], storage.totalBytes()], [[], 0]);
});

test('a restart finds the files and all that was counted', () => {
  const storage = open();
  for (let count = 0; count < 300; count++)
    storage.putRaw(count % 3 ? `m${count}` : foreignId(`m${count}`, 'y.org'), bytes(`m${count}`), {
      owner: `${count % 9}:x`,
    });
  // Files whose number divides by 3 have a foreign id, so m0 or m12 names nothing and the call
  // does nothing. The others named here vanish, and the following loops work on what is left.
  for (let count = 0; count < 300; count += 4) storage.remove(`m${count}`);
  for (let count = 1; count < 200; count += 3)
    if (storage.has(`m${count}`)) markCold(storage, `m${count}`, descriptor(3));
  for (let count = 1; count < 100; count += 3) storage.dropLocal(`m${count}`);
  const counted = (one: StorageManager) => [
    ...[one.uploaders, one.foreignBytes, one.cachedBytes, one.stats()],
    [...one.index],
  ];
  // The open manager has changed its sums step by step, while the new one counts them from the
  // index. A sum that was missed on one path makes the two differ.
  assert.deepEqual(counted(open()), counted(storage));
});

test('files that are stored together are safe when that is said', async () => {
  const storage = open();
  storage.putRaw('first', bytes('x'));
  const ids = Array.from({ length: 100 }, (_, n) => `m${n}`);
  const stored = ids.map((id) => storage.put(id, { ciphertext: 'ab' }));
  await Promise.all(stored);
  const restarted = open();
  assert.deepEqual(
    ids.filter((id) => readFileSync(fileOf(restarted, id), 'hex') !== 'ab'),
    [],
  );
});

test('a file that is deleted while it is being stored stays away', async () => {
  const storage = open();
  storage.putRaw('first', bytes('x'));
  // Each round waits one turn of the event loop longer before it deletes, so the deletion falls
  // into a different stage of storing, from the very start to after the end.
  for (let turns = 0; turns < 40; turns++) {
    const stored = storage.put('m1', { ciphertext: 'ab' });
    // The handler is attached at once, because storing may fail when the file is deleted
    // meanwhile, and either outcome is fine here.
    const settled = stored.catch(() => {});
    for (let turn = 0; turn < turns; turn++) await new Promise((next) => setImmediate(next));
    storage.remove('m1');
    await settled;
    const [now, afterCrash] = [storage, open()].map((one) => one.has('m1'));
    assert.deepEqual(
      [now, afterCrash, inFolder(), unfinished()],
      [false, false, ['first.blob'], []],
      `${turns}`,
    );
  }
});

test('a file comes back from the drive once, whole, and only while it is still wanted', async () => {
  const storage = open();
  storage.putRaw('m1', bytes('data'));
  // As long as the drive has no copy, the one here is the last and is not given up.
  assert.equal(storage.dropLocal('m1'), false);
  markCold(storage, 'm1', descriptor(4));
  assert.equal(storage.dropLocal('m1'), true);
  await assert.rejects(storage.openBlob('m1'), /сборка не настроена/);
  async function arrived(): Promise<void> {
    try {
      await (await storage.openBlob('m1'))?.close();
    } finally {
      // Writing the fetched file may go on after the reader is closed. Waiting until no unfinished
      // file is left, also after an error, keeps one step from disturbing the next.
      while (unfinished().length > 0) await nextTurn();
    }
  }

  let fetches = 0;
  // Three of the four bytes that the entry names, so the file has to be refused and must not count
  // as local.
  let answer = 'dat';
  storage.cold = {
    fetch: async () => {
      fetches++;
      return bytes(answer);
    },
  };
  await assert.rejects(arrived(), /собрался не целиком/);
  assert.equal(storage.isLocal('m1'), false);

  answer = 'data';
  fetches = 0;
  await Promise.all([arrived(), arrived()]);
  assert.deepEqual([fetches, read(storage, 'm1')], [1, 'data']);

  // The homeserver ends after it has deleted the copy, but before it has noted that.
  rmSync(fileOf(storage, 'm1'));
  await arrived();
  assert.equal(read(storage, 'm1'), 'data');

  storage.dropLocal('m1');
  const late = arrived();
  storage.remove('m1');
  // The reader that was already waiting ends without an error, but what arrives for it must not
  // bring the deleted file back.
  await late;
  assert.deepEqual([inFolder(), unfinished()], [[], []]);
});

test('files become due for the drive by their delay, cached copies after a while unread', () => {
  const day = 86_400_000;
  const storage = open();
  storage.putRaw('group', bytes('12345'), { rdd: 2 });
  storage.putRaw('other', bytes('1'));
  const due = (options = {}) =>
    storage.groupDriveCandidates({ delayMs: 2 * day, ...options }).map(({ id }) => id);
  clock += 2 * day;
  // At exactly two days the file is not due yet, one millisecond later it is. The file without rdd
  // shows up only when all are asked for.
  assert.deepEqual(due(), []);
  clock += 1;
  assert.deepEqual(due(), ['group']);
  assert.deepEqual(due({ all: true }).sort(), ['group', 'other']);
  assert.deepEqual(storage.coldCandidates({ olderThanMs: day, minBytes: 2 }), [
    { id: 'group', at: 1_000_000, bytes: 5, cold: false },
  ]);
  markCold(storage, 'group', descriptor(5));
  storage.touch('group');
  clock += 3_600_000;
  assert.deepEqual(due(), []);
  // An hour has passed since the copy was read. A grace time one millisecond shorter makes it due,
  // while the default has not run out.
  assert.deepEqual(due({ cacheGraceMs: 3_599_999 }), ['group']);
});

test('a closed storage writes nothing more: its folder may have another owner', async () => {
  const old = open();
  old.putRaw('old', bytes('x'));
  old.close();
  const next = open();
  next.putRaw('new', bytes('x'));
  // The second end of the old manager comes while the next one owns the folder. If it wrote its
  // own view of the index, the entry of new would be lost.
  old.close();
  next.close();
  assert.deepEqual(
    Array.from(open().index, ([id]) => id),
    ['old', 'new'],
  );
});

test('a file that is larger than the free disk passes through from the drive slice by slice', async (t) => {
  const storage = open();
  const film = randomBytes(COLD_CHUNK + 10);
  storage.putRaw('film', film);
  markCold(storage, 'film', descriptor(film.length));
  storage.dropLocal('film');
  const fetched: number[] = [];
  storage.cold = {
    async fetch(_cold, slice) {
      fetched.push(slice);
      return film.subarray(slice * COLD_CHUNK, (slice + 1) * COLD_CHUNK);
    },
  };
  // The disk has room for one slice, 10 bytes less than the film needs.
  t.mock.method(fs, 'statfsSync', () => ({ bavail: 1, bsize: COLD_CHUNK }));
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  for (const [start, end] of [
    [0, film.length - 1],
    [COLD_CHUNK - 2, COLD_CHUNK + 2],
  ] as const) {
    const reader = await storage.openBlob('film');
    assert.ok(reader);
    const read: Buffer[] = [];
    // Each piece is copied before the next is asked for, so the comparison holds even if the
    // reader fills the same memory again.
    for await (const piece of piecesOf(reader, start, end)) read.push(Buffer.from(piece));
    assert.deepEqual(Buffer.concat(read), film.subarray(start, end + 1));
  }
  // Each slice was fetched once for both ranges, though the second had a reader of its own, and
  // nothing was left in the folder.
  assert.deepEqual([fetched, storage.isLocal('film'), inFolder()], [[0, 1], false, []]);
});

test('on a full disk many pictures that are opened together come from the drive once each', async () => {
  const storage = open({ freeIn: () => 300 * 1024 ** 2 });
  const names = Array.from({ length: 20 }, (_, i) => `picture${i}`);
  for (const id of names) {
    storage.putRaw(id, bytes('ab'));
    markCold(storage, id, descriptor(2));
    storage.dropLocal(id);
  }
  let fetched = 0;
  storage.cold = {
    fetch: async () => {
      fetched++;
      return bytes('ab');
    },
  };
  const readers = await Promise.all(names.map((id) => storage.openBlob(id)));
  // All readers read their first byte before one reads its second, so what was fetched for a
  // picture has to outlast the reads of the 19 others.
  for (const position of [0, 1])
    for (const reader of readers) await reader?.read(new Uint8Array(1), position);
  assert.equal(fetched, names.length);
});

test('old files that came back from the drive take no room on the disk from snapshots and new files', async () => {
  let free = 512 * 1024 ** 2 + 10;
  const storage = open({ freeIn: () => free - storage.totalBytes() });
  storage.cold = { fetch: async () => bytes('film') };
  async function look(id: string): Promise<void> {
    clock++;
    storage.putRaw(id, bytes('film'));
    markCold(storage, id, { ...descriptor(4), at: clock });
    storage.dropLocal(id);
    await (await storage.openBlob(id))?.close();
    while (unfinished().length > 0) await nextTurn();
  }
  for (const id of ['one', 'two', 'three']) await look(id);
  // Each film has 4 bytes. Two of them leave 2 bytes above 512 MiB, a third would go below it, so
  // the one unread for longest gives way.
  assert.deepEqual(inFolder().sort(), ['three.blob', 'two.blob']);
  // The two copies take the 8 bytes above 64 MiB. The new part of 3 bytes needs one of them to go,
  // and only the older one does.
  free = 64 * 1024 ** 2 + 8;
  await storage.appendChunk('ab', [bytes('new')], 'ann:x.org');
  assert.deepEqual(inFolder(), ['three.blob']);
  await assert.rejects(storage.appendChunk('cd', [bytes('more than there is')], 'ann:x.org'), FULL);
  // The refused part has 18 bytes, more than the 8 that deleting the last copy could give at best,
  // so that copy is not sacrificed for nothing.
  assert.deepEqual(inFolder(), ['three.blob']);
});

test('retention removes only what a finite period names', () => {
  const storage = open();
  const dm = ['b:x.org', 'a:x.org'];
  storage.putRaw('room', bytes('x'), { room: '!abcd:x.org' });
  storage.putRaw('dm', bytes('x'), { dm });
  storage.putRaw('kept', bytes('x'), { dm });
  storage.putRaw('late', bytes('x'));
  // The number tells how many files were newly marked, so a repeated call gives 0.
  assert.deepEqual([storage.keepAll(['kept']), storage.keepAll(['kept'])], [1, 0]);
  assert.equal(open().metaOf('kept')?.keep, true, 'also after a crash');
  // Periods are in seconds: 10,001 milliseconds are past a period of 10, but not past one of 11.
  clock += 10_001;
  // The file is as old as the others, but was sent to the chat only now, and its time runs from
  // then.
  storage.addChats('late', [{ dm, msg: 'm' }]);
  const fails = () => {
    throw new Error('no such room');
  };
  // Infinity, zero, a period not yet over and a failing lookup must each leave the files alone,
  // since a deletion cannot be taken back.
  for (const period of [() => Infinity, () => 0, () => 11, fails])
    assert.equal(total(storage.pruneGroupMedia(period)), 0);
  // The members were given as b, a and arrive sorted, so the callback sees a first. Of the two
  // older files in this chat one is marked to be kept, which leaves 1 to remove.
  assert.equal(total(storage.pruneDmMedia(([a]) => (a === 'a:x.org' ? 10 : Infinity))), 1);
  assert.equal(total(storage.pruneGroupMedia(() => 10)), 1);
  assert.deepEqual(
    Array.from(storage.index, ([id]) => id),
    ['kept', 'late'],
    'the time begins when a file is sent',
  );
  storage.close();
  assert.equal(open().metaOf('kept')?.keep, true);
});

test('tags pass only when valid', () => {
  const room = '!abcd:x.org';
  const [a, b] = ['a:x.org', 'B:x.org:8448'];
  const msg = 'm'.repeat(512);
  // The cases in order: 9 is cut to 7; 2.9 becomes 2 and a room wins over a direct chat; rdd
  // stands alone; 0 is dropped and the members are sorted, with capitals first; a chat with
  // oneself gives nothing; and neither a room id that is too short nor a member without a server
  // passes.
  for (const [given, expected] of [
    [
      { room, rdd: 9 },
      { room, rdd: 7 },
    ],
    [
      { room, rdd: 2.9, dm: [a, b] },
      { room, rdd: 2 },
    ],
    [{ rdd: 3 }, { rdd: 3 }],
    [
      { rdd: 0, dm: [a, b], msg },
      { dm: [b, a], msg },
    ],
    [{ dm: [a, a] }, {}],
    [{ room: '!abc:x.org', dm: [a, 'b'] }, {}],
  ] as const) {
    assert.deepEqual(tagOf(given), expected, JSON.stringify(given));
  }
});

test('files and the folder with their names are for their owner only', {
  skip: process.platform === 'win32',
}, async () => {
  const storage = open();
  storage.putRaw('whole', bytes('x'));
  await storage.putStream('stream', Readable.from([bytes('x')]));
  // The mask removes the bits for the kind of file. Both ways of storing are checked, as they
  // write their files differently.
  for (const id of ['whole', 'stream']) assert.equal(statSync(fileOf(storage, id)).mode & 0o777, 0o600);
  assert.equal(statSync(join(root, 'a')).mode & 0o777, 0o700);
});

test('a disk that takes no further file refuses new ones as a full storage does', async (t) => {
  const storage = open();
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  // A rejected promise is what the real function gives on such a disk. The code of the error has
  // to be turned into the refusal for a full storage, both for parts and for whole streams.
  t.mock.method(fs.promises, 'open', () => Promise.reject(full));
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await assert.rejects(storage.appendChunk('up', [bytes('x')]), FULL);
  await assert.rejects(storage.putStream('id', Readable.from([bytes('x')])), FULL);
});
