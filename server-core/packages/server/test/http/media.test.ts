/*
 * Drives the media routes over HTTP, from the upload of parts through ranged downloads to copying,
 * keeping and deleting. One server and two users, ann and bob, serve the whole file, so each test
 * takes upload ids of its own to stay apart from the others. Requests with JSON go through `call`,
 * and those with bytes or ranges through `raw`; both act as ann by default. Some tests look into
 * the storage directly, to see what a reply doesn't tell.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { after, test } from 'node:test';
import { mediaRoutes } from '../../src/http/media/index.ts';
import { startFixture } from './fixture.ts';

const ROOM = '!group:here.test';
const MIB = 1024 * 1024;

const server = await startFixture(mediaRoutes, {
  replace: {
    rooms: {
      // `ann` is declared further down. That works because this function runs only on a request,
      // when the users already exist; calling it during the start would throw.
      mediaRefusal: (_roomId, userId) =>
        userId === ann.userId ? null : 'В этой группе вам нельзя отправлять медиа',
      mediaDriveDays: (roomId) => (roomId === ROOM ? 3 : null),
    },
  },
});
// The test of the limit counts on this number: it sends a single byte at offset 64 MiB, the first
// position outside.
server.storage.setMaxBytes(64 * MIB);
const [ann, bob] = [server.user('ann'), server.user('bob')];
after(() => server.close());

/**
 * A body makes the call a POST, and its absence a GET. Pass `bob` or another user as the third
 * argument to act for them.
 */
const call = (path: string, body?: object, { token } = ann) =>
  server.request(body ? 'POST' : 'GET', `media/${path}`, { token, ...(body && { body }) });

/**
 * Returns the untouched Response, for replies that aren't JSON or whose headers matter.
 */
const raw = (method: string, path: string, options: { range?: string; body?: Buffer } = {}) =>
  fetch(`http://127.0.0.1:${server.port}/_tarvesk/client/v1/media/${path}`, {
    method,
    headers: {
      authorization: `Bearer ${ann.token}`,
      ...(options.range !== undefined && { range: options.range }),
    },
    ...(options.body && { body: new Uint8Array(options.body) }),
  });

/**
 * Each part names its own offset, so parts may arrive in any order.
 */
const chunk = (uploadId: string, off: number, body: Buffer) =>
  raw('POST', `chunk?uploadId=${uploadId}&mode=at&off=${off}`, { body });

async function upload(bytes: Buffer, fields: object = {}): Promise<string> {
  const { body } = await call('upload', { ciphertext: bytes.toString('hex'), nonce: 'aa', ...fields });
  return body.mediaId;
}

test('parts sent at once and out of order become one file', async () => {
  // Five full parts and a sixth of 17 bytes; `subarray` stops at the end of the file, so the last
  // part needs no special case.
  const file = randomBytes(5 * MIB + 17);
  const offsets = [4, 0, 2, 5, 1, 3].map((part) => part * MIB);
  const replies = await Promise.all(
    offsets.map((off) => chunk('a-b1', off, file.subarray(off, off + MIB)).then(({ status }) => status)),
  );
  assert.deepEqual(new Set(replies), new Set([200]));
  // The parts went to 'a-b1' and the finish names 'ab 1', yet both mean one upload: characters
  // outside the permitted set are dropped. The nonce is cut down likewise, from 'п\n7f' to '7f',
  // which keeps a line break out of the reply header.
  const { status, body } = await call('finish', { uploadId: 'ab 1', size: file.length, nonce: 'п\n7f' });
  assert.equal(status, 200);
  assert.match(body.mediaId, /^[0-9a-f]{24}$/);
  const reply = await raw('GET', `raw?id=${body.mediaId}`);
  assert.ok(Buffer.from(await reply.arrayBuffer()).equals(file));
  assert.equal(reply.headers.get('x-nonce'), '7f');
});

test('a client that got no answer asks again for the same file, or takes it back', async () => {
  const file = Buffer.from('data');
  await chunk('fe', 0, file);
  const finish = () => call('finish', { uploadId: 'fe', size: file.length });
  const small = () => call('upload', { uploadId: 'fd', ciphertext: 'c0ffee' });
  for (const [send, uploadId] of [
    [finish, 'fe'],
    [small, 'fd'],
  ] as const) {
    const { mediaId } = (await send()).body;
    // The repeated request must give the same media id, not a second file. The abort names the
    // upload id, which a client knows even if it never received the media id.
    assert.equal((await send()).body.mediaId, mediaId);
    await call('abort', { uploadId });
    assert.equal(server.storage.has(mediaId), false);
  }
});

test('a fault of the disk is no refusal: the same upload goes through once it has passed', async () => {
  const file = Buffer.from('whole');
  await chunk('fc', 0, file);
  const send = async () => [
    await call('upload', { uploadId: 'fb', ciphertext: 'c0ffee' }),
    await call('finish', { uploadId: 'fc', size: file.length }),
  ];
  const { announce } = server.storage.index;
  // Reading a path that doesn't exist rejects with a genuine file system error, so the routes meet
  // what a failing disk would give them.
  server.storage.index.announce = () => readFile('/nowhere/else').then(() => {});
  for (const { status, body } of await send())
    assert.deepEqual([status, body.error], [500, 'Сбой на диске сервера']);
  server.storage.index.announce = announce;
  // The same upload ids are sent again. Had the failure thrown away the part of 'fc', its finish
  // would now be refused.
  for (const { status } of await send()) assert.equal(status, 200);
});

// The refusal names the bytes collected and the size expected. Parts at 0 and 20, ten bytes each,
// make 20 of 30 with a hole from 10 to 19. A size of 0 counts as not given, and the end of the
// furthest part, 20 + 10 = 30, takes its place.
test('an upload with a hole, of a wrong size or of somebody else is refused, and gone', async () => {
  const part = Buffer.alloc(10, 'x');
  for (const [offsets, size, reason] of [
    [[0, 20], 30, 'Собрано 20 байт из 30'],
    [[0], 30, 'Собрано 10 байт из 30'],
    [[0, 20], 0, 'Собрано 20 байт из 30'],
  ] as const) {
    for (const off of offsets) assert.equal((await chunk('cd', off, part)).status, 200);
    // Bob uses ann's upload id and finds none of her bytes. Her own finish on the next line still
    // sees them, so his attempt has not removed them.
    assert.match((await call('finish', { uploadId: 'cd', size }, bob)).body.error, /^Собрано 0|Нет данных/);
    const { status, body } = await call('finish', { uploadId: 'cd', size });
    assert.deepEqual([status, body.error], [400, reason]);
    // The refused upload is gone: a second finish finds no data and gets another status than the
    // first.
    assert.equal((await call('finish', { uploadId: 'cd' })).status, 413);
  }
});

test('what passes the limit is refused at its first piece, and leaves nothing', async () => {
  for (const off of [64 * MIB, 1e15]) assert.equal((await chunk('ef', off, Buffer.alloc(1))).status, 413);
  const tooLong = await raw('POST', 'chunk?uploadId=ef', { body: Buffer.alloc(16 * MIB + 1) });
  assert.equal(tooLong.status, 413);
  // None of the refused pieces may have opened an upload under this id.
  assert.equal((await call('finish', { uploadId: 'ef' })).body.error, 'Нет данных загрузки');
  assert.equal((await call('upload', { ciphertext: 'abz' })).status, 400);
});

test('ranges as browsers and download programs ask for them', async () => {
  const file = randomBytes(40);
  const [id, empty] = [
    await upload(file),
    await (async () => {
      // A part without bytes still opens an upload, and so an empty file can be finished.
      await chunk('0e', 0, Buffer.alloc(0));
      return (await call('finish', { uploadId: '0e' })).body.mediaId;
    })(),
  ];
  // Columns are the header, the status, and the first and last byte expected. An end past the file
  // is cut to 39, and a suffix longer than the file means the whole of it. Several ranges, or a
  // form that can't be read, are answered with the full file. For 416 the end is -1, so that
  // `subarray(0, 0)` expects an empty body.
  for (const [range, status, start, end] of [
    ['bytes=0-', 206, 0, 39],
    ['bytes=10-19', 206, 10, 19],
    ['bytes=5-1000', 206, 5, 39],
    ['bytes=-100', 206, 0, 39],
    ['bytes=-3', 206, 37, 39],
    ['bytes=0-1,5-6', 200, 0, 39],
    ['bytes=-', 200, 0, 39],
    ['items=0-1', 200, 0, 39],
    ['bytes=10-5', 416, 0, -1],
    ['bytes=40-', 416, 0, -1],
  ] as const) {
    const [got, head] = [
      await raw('GET', `raw?id=${id}`, { range }),
      await raw('HEAD', `raw?id=${id}`, { range }),
    ];
    assert.equal(got.status, status, range);
    assert.deepEqual(Buffer.from(await got.arrayBuffer()), file.subarray(start, end + 1), range);
    const contentRange = { 200: null, 206: `bytes ${start}-${end}/40`, 416: 'bytes */40' }[status];
    assert.equal(got.headers.get('content-range'), contentRange, range);
    // HEAD must announce the same headers as GET. The date and the connection headers are left
    // out, as they may differ between two equal replies.
    const comparable = ({ headers }: Response) =>
      [...headers].filter(([name]) => !['date', 'connection', 'keep-alive'].includes(name));
    assert.deepEqual([head.status, comparable(head)], [got.status, comparable(got)], range);
  }
  assert.equal((await raw('GET', `raw?id=${empty}`)).headers.get('content-length'), '0');
  // An empty file has no first byte, so even 'bytes=0-' can't be satisfied.
  assert.equal((await raw('GET', `raw?id=${empty}`, { range: 'bytes=0-' })).status, 416);
  assert.deepEqual((await call(`get?id=${id}`)).body, {
    ciphertext: file.toString('hex'),
    nonce: 'aa',
    mime: '',
  });
  for (const way of ['get', 'raw'])
    assert.equal((await call(`${way}?id=none`)).body.error, 'Медиа не найдено');
});

test('a file carries the rules of its chat, and a copy carries none', async () => {
  const reply = await call('upload', { ciphertext: 'ab', roomId: ROOM, dd: 6 });
  // The room's own period of 3 days wins over the 6 asked for. The next upload names a room
  // without a period, and there the request's 6 stands.
  assert.equal(reply.body.driveDays, 3);
  const away = await call('upload', { ciphertext: 'ab', roomId: '!away:there.test', dd: 6 });
  assert.equal(away.body.driveDays, 6);
  assert.equal((await call('upload', { ciphertext: 'ab', roomId: ROOM }, bob)).status, 403);

  const id = await upload(Buffer.from('secret'), { peer: bob.userId, mime: 'image/png' });
  const { body } = await call('copy', { id });
  assert.equal(body.bytes, 6);
  assert.deepEqual(server.storage.metaOf(id)?.dm, [ann.userId, bob.userId]);
  // The copy keeps nonce, type and size, but belongs to no room and no pair of users.
  assert.deepEqual(server.storage.metaOf(body.mediaId), {
    nonce: 'aa',
    mime: 'image/png',
    bytes: 6,
    room: null,
    rdd: 0,
    dm: null,
    keep: false,
  });

  const eve = server.user('eve');
  assert.equal((await call('keep', { mediaIds: [id, 'none'] }, eve)).body.kept, 0);
  // The repeated id counts once, and ann's copy doesn't count for bob, who has no part in it. That
  // leaves 1.
  assert.equal((await call('keep', { mediaIds: [id, id, body.mediaId] }, bob)).body.kept, 1);
  assert.equal((await call('delete', { mediaIds: [id, 'none'] })).body.removed, 1);
  // A list is answered with a number, a single id with true or false. The file went with the call
  // before, so this gives false.
  assert.equal((await call('delete', { mediaId: id })).body.removed, false);
  assert.equal((await call('delete', { mediaIds: [] })).status, 400);
  // The copy has its own content and outlives the deleted original.
  assert.equal((await call(`get?id=${body.mediaId}`)).body.ciphertext, Buffer.from('secret').toString('hex'));
});
