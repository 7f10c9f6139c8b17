/*
 * Checks link previews from the fetched page to the finished card. A local site serves pages,
 * pictures and redirects from a table and counts requests, which shows whether a card came from
 * memory. Most tests build their own previews around a real or a faked HTTP client and a clock
 * they can move. Pictures are encoded here byte by byte, so that the PNG decoder and the
 * thumbnails can be tried with exact pixels and with malformed or oversized input. At the end the
 * HTTP route is tried for its refusals.
 */
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { after, test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { crc32, deflateSync } from 'node:zlib';
import { createHttpClient, type HttpClient } from '@tarvesk/platform';
import jpeg from 'jpeg-js';
import { serve } from '../../../../tests/ports.ts';
import { decodePng } from '../src/link-preview/png.ts';
import { createLinkPreviews } from '../src/link-preview/previews.ts';
import { linkPreviewRoutes } from '../src/link-preview/route.ts';
import { createThumbs } from '../src/link-preview/thumb.ts';
import { startFixture } from './http/fixture.ts';

interface PngOptions {
  width: number;
  height: number;
  /** Bytes of the unpacked rows, each with its filter in front. */
  rows: Uint8Array;
  depth?: number;
  colour?: number;
  interlace?: number;
  /**
   * Further chunks by their type, such as a palette; they stand before the pixel data, where a
   * decoder needs them.
   */
  extra?: Record<string, Uint8Array>;
}

/**
 * Writes what it is told without checking that rows fit the size, which lets tests make pictures
 * that declare one thing and hold another.
 */
function png({ width, height, rows, depth = 8, colour = 6, interlace = 0, extra = {} }: PngOptions): Buffer {
  // The length counts the data alone, while the checksum covers the type as well.
  const chunk = (type: string, data: Uint8Array) => {
    const body = Buffer.concat([Buffer.from(type), data]);
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    sum.writeUInt32BE(crc32(body));
    return Buffer.concat([length, body, sum]);
  };
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  // The two zeros are the compression and filter methods, for which PNG defines no other value.
  header.set([depth, colour, 0, 0, interlace], 8);
  const others = Object.entries(extra).map(([type, data]) => chunk(type, data));
  // In latin1 the first character stays one byte; UTF-8 would make two of it and spoil the
  // signature.
  const mark = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  const packed = chunk('IDAT', deflateSync(rows));
  return Buffer.concat([mark, chunk('IHDR', header), ...others, packed, chunk('IEND', new Uint8Array())]);
}

/** A picture of one colour. */
function plainPng(width: number, height: number, rgba: number[]): Buffer {
  // The leading 0 is the row's filter: none.
  const row = [0, ...Array.from({ length: width }, () => rgba).flat()];
  return png({ width, height, rows: Buffer.concat(Array.from({ length: height }, () => Buffer.from(row))) });
}

const plainJpeg = (width: number, height: number): Buffer =>
  jpeg.encode({ width, height, data: new Uint8Array(width * height * 4).fill(200) }, 50).data;

/**
 * A signature and zeros, 5000 bytes in all, which the card rounds to 5 КБ.
 */
const gif = Buffer.concat([Buffer.from('GIF89a'), Buffer.alloc(4994)]);
/**
 * Both time limits are a minute, so that a slow machine doesn't turn a thumbnail into a late one.
 */
const thumbs = (options: { maxSide?: number } = {}) => {
  const thumbOf = createThumbs({ codecsOk: true, now: Date.now, decodeMs: 60_000, ...options });
  return (bytes: Buffer) => thumbOf(bytes, { userId: 'ann', deadline: Date.now() + 60_000 });
};
const page = (head: string) => (res: ServerResponse) =>
  res.writeHead(200, { 'content-type': 'text/html' }).end(`<html><head>${head}<p>body`);
const moved = (location: string) => (res: ServerResponse) => res.writeHead(302, { location }).end();
const picture = (type: string, bytes: Buffer) => (res: ServerResponse) =>
  res.writeHead(200, { 'content-type': type }).end(bytes);

/**
 * Latin1 maps each byte to one character and back, so the bytes reach the wire unchanged when the
 * answer is also ended as latin1.
 */
const inWindows1251 = (head: string) =>
  `${head}<title>${Buffer.from('d0e5f6e5eff2fb', 'hex').toString('latin1')}</title>`;

/**
 * Keys are compared with the request's URL as it arrives, hence the percent-encoded name. The
 * table is read at each request, so tests can add paths while the server runs. From /hop1 there
 * are three redirects to the page; /hop0 adds the fourth, which is one too many.
 */
const site: Record<string, (res: ServerResponse) => unknown> = {
  '/old-header': (res) =>
    res
      .writeHead(200, { 'content-type': 'text/html; charset=windows-1251' })
      .end(inWindows1251(''), 'latin1'),
  '/old-meta': (res) =>
    res
      .writeHead(200, { 'content-type': 'text/html' })
      .end(inWindows1251('<meta charset="windows-1251">'), 'latin1'),
  '/page': page(
    '<title>Новости</title><meta name="description" content="Кратко"><meta property="og:image" content="/a.png">',
  ),
  '/empty': page('<style>p{}</style>'),
  '/unclosed': page('<meta property="og:title" content="Начало"><title>never closed'),
  '/large-page': page(`<title>T</title>${' '.repeat(9 * 1024 * 1024)}`),
  '/late-title': page(`${' '.repeat(600 * 1024)}<title>T</title>`),
  '/a.png': picture('image/png', plainPng(640, 320, [255, 0, 0, 255])),
  '/%D0%BA%D0%BE%D1%82.jpg': picture('application/octet-stream', plainJpeg(3000, 2000)),
  '/x.gif': picture('image/gif', gif),
  '/broken.png': picture('image/png', plainPng(50, 50, [0, 0, 0, 0]).subarray(0, 60)),
  '/file.pdf': picture('application/pdf', Buffer.alloc(100)),
  '/hop1': moved('/hop2'),
  '/hop2': moved('/hop3'),
  '/hop3': moved('/page'),
  '/hop0': moved('/hop1'),
  '/to-file': moved('file:///etc/hosts'),
  '/to-private': moved('http://169.254.169.254/latest/meta-data'),
};
let requests = 0;
const base = await serve({ after }, (req, res) => {
  requests++;
  const answer = site[req.url ?? ''];
  if (answer) answer(res);
  else res.writeHead(404).end();
});
const http = createHttpClient();
/**
 * Shared by all previews made below; moving it ages what they remember without waiting.
 */
const clock = { now: Date.now() };
const log = () => {};
after(() => http.close());

/**
 * Each call starts with nothing remembered, so tests don't see one another's cards.
 */
function previews(client: Pick<HttpClient, 'request'> = http, allowLocal = '1') {
  const env = { TARVESK_PREVIEW_ALLOW_LOCAL: allowLocal };
  const { buildPreview, ...others } = createLinkPreviews({ http: client, now: () => clock.now, log, env });
  return { ...others, buildPreview: (link: string, userId = 'ann') => buildPreview(link, userId) };
}

test('a page, after three redirects, gives its texts and a thumbnail of its picture', async () => {
  const card = await previews().buildPreview(`${base}/hop1`);
  const { image, ...texts } = card ?? {};
  assert.deepEqual(texts, { url: `${base}/page`, site: '127.0.0.1', title: 'Новости', desc: 'Кратко' });
  // The card gives the size of the original, while the thumbnail inside is halved to 320 × 160.
  assert.deepEqual([image?.mime, image?.w, image?.h], ['image/jpeg', 640, 320]);
  const thumb = jpeg.decode(Buffer.from(image?.data ?? '', 'base64'));
  assert.deepEqual([thumb.width, thumb.height], [320, 160]);
  // JPEG doesn't keep colours exactly, so red is checked with a margin. The fallbacks 0 and 255
  // fail the check if there are no pixels.
  assert.ok((thumb.data[0] ?? 0) > 250 && (thumb.data[1] ?? 255) < 5);
});

test('a page in an older code than UTF-8 is read as it says', async () => {
  const { buildPreview } = previews();
  for (const path of ['/old-header', '/old-meta'])
    assert.equal((await buildPreview(base + path))?.title, 'Рецепты', path);
});

test('links to pictures give picture cards', async () => {
  const { buildPreview } = previews();
  // Sent as application/octet-stream, so the picture is known by its bytes and not by its declared
  // type.
  const photo = await buildPreview(`${base}/кот.jpg`);
  const size = Math.round(plainJpeg(3000, 2000).length / 1024);
  assert.equal(photo?.title, 'кот.jpg');
  assert.equal(photo?.desc, `3000×2000 · JPEG · ${size} КБ`);
  assert.deepEqual([photo?.kind, photo?.image?.w], ['image', 3000]);
  assert.deepEqual(await buildPreview(`${base}/x.gif`), {
    url: `${base}/x.gif`,
    kind: 'image',
    site: '127.0.0.1',
    title: 'x.gif',
    desc: 'GIF · 5 КБ',
    nothumb: 'gif',
  });
});

for (const path of [
  '/empty',
  '/large-page',
  '/late-title',
  '/broken.png',
  '/file.pdf',
  '/hop0',
  '/to-file',
  '/no',
]) {
  test(`no card for ${path}, and no second request for ten minutes`, async () => {
    const { buildPreview } = previews();
    assert.equal(await buildPreview(base + path), null);
    const before = requests;
    // The refusal itself is remembered: the second question is answered without a request until
    // the clock has moved ten minutes.
    assert.equal(await buildPreview(base + path), null);
    assert.equal(requests, before);
    clock.now += 600_000;
    await buildPreview(base + path);
    assert.ok(requests > before);
  });
}

test('nothing of the networks around the server is asked, not even by a redirect', async () => {
  const asked: string[] = [];
  // One site stands for the public internet; every other address meets the client's own guard.
  const outside: Pick<HttpClient, 'request'> = {
    // Requests for site.example go to the local server with private addresses allowed. All others
    // pass unchanged, so a redirect to a private address is refused by the real client.
    request(options) {
      const url = new URL(options.url);
      asked.push(url.hostname);
      const isOutside = url.hostname === 'site.example';
      return http.request(isOutside ? { ...options, url: base + url.pathname, allowPrivate: true } : options);
    },
  };
  const { buildPreview } = previews(outside, '');
  assert.equal((await buildPreview('http://site.example/unclosed'))?.title, 'Начало');
  const before = requests;
  assert.equal(await buildPreview(`${base}/page`), null);
  assert.equal(await buildPreview('http://site.example/to-private'), null);
  // The one request is the redirect itself; neither the local page nor the redirect's target
  // reached the server.
  assert.equal(requests, before + 1);
  asked.length = 0;
  // These names are turned down before the client is called at all, also in capitals, with a final
  // dot, without a domain or as an IPv6 loopback.
  for (const host of ['localhost', 'printer', 'nas.LAN', 'x.local.', '[::1]']) {
    assert.equal(await buildPreview(`http://${host}/`), null);
  }
  assert.deepEqual(asked, []);
});

test('a site that sends a byte now and then is left when the time is over', async (t) => {
  site['/drip'] = (res) => {
    res.writeHead(200, { 'content-type': 'text/html' });
    const timer = setInterval(() => res.write(' '), 20);
    // Without this the timer would go on writing after the client has left.
    res.on('close', () => clearInterval(timer));
  };
  t.after(() => delete site['/drip']);
  // The clock jumps once the preview has begun, so that little of its time is left for the request.
  let calls = 0;
  const now = () => (calls++ === 0 ? 0 : 14_500);
  const env = { TARVESK_PREVIEW_ALLOW_LOCAL: '1' };
  // The site sends its page drop by drop, for ever.
  assert.equal(await createLinkPreviews({ http, now, log, env }).buildPreview(`${base}/drip`, 'ann'), null);
});

test('a video takes its title from the service; an empty answer is not remembered', async () => {
  let answers: Record<string, string | Buffer> = {};
  const service: Pick<HttpClient, 'request'> = {
    async request({ url }) {
      const { hostname, pathname } = new URL(url);
      // The query is dropped from the key, so all forms of a video's address find the same answer.
      const body = answers[hostname + pathname];
      return { status: body ? 200 : 404, headers: {}, body: Buffer.from(body ?? '') };
    },
  };
  const { buildPreview } = previews(service);
  const bare = { site: 'YouTube', kind: 'video', provider: 'youtube', videoId: 'abc_DEF-123' };
  const link = 'https://youtu.be/abc_DEF-123';
  // With no answers the card falls back to the service's name. The same link is asked again below,
  // and would still give this bare card if it had been remembered.
  assert.deepEqual(await buildPreview(link), { ...bare, url: link, title: 'YouTube', desc: '', author: '' });
  answers = {
    'www.youtube.com/oembed': JSON.stringify({ title: 'Song', author_name: 'Singer' }),
    'www.youtube.com/watch':
      '<title> - YouTube</title><meta name="description" content="Enjoy the videos and music you love">',
    'img.youtube.com/vi/abc_DEF-123/hqdefault.jpg': plainJpeg(480, 360),
  };
  // The watch page has an empty title and the service's general description; neither may get into
  // the card, which takes both texts from the oembed answer.
  for (const form of [
    link,
    'https://m.youtube.com/watch?v=abc_DEF-123',
    'https://www.youtube.com/shorts/abc_DEF-123?x',
  ]) {
    const { image, ...card } = (await buildPreview(form)) ?? {};
    assert.deepEqual(card, { ...bare, url: form, title: 'Song', desc: 'Singer', author: 'Singer' });
    assert.equal(image?.w, 480);
  }
});

test('thumbnails are made beside the event loop, and of no picture that is too large', async () => {
  const safeThumb = thumbs();
  const large = plainJpeg(2500, 2000);
  // One counter covers this thread, the other the whole process, so work done in another thread
  // shows up in the second alone.
  const [own, all] = [process.threadCpuUsage(), process.cpuUsage()];
  const thumb = await safeThumb(large);
  const [ownMs, allMs] = [process.threadCpuUsage(own).user, process.cpuUsage(all).user];
  assert.ok(thumb && 'tw' in thumb && thumb.tw === 320 && thumb.th === 256);
  assert.ok(ownMs < allMs / 2, `the event loop had ${ownMs} of ${allMs} µs`);
  // Fifty million pixels are declared over a single byte of rows, so the test itself needs no
  // memory for them.
  assert.equal(await safeThumb(png({ width: 10_000, height: 5000, rows: Buffer.alloc(1) })), undefined);
  // A mere 100,000 pixels, but too long on one side: the area is not the sole limit.
  assert.equal(await safeThumb(plainPng(100_000, 1, [0, 0, 0, 255])), undefined);
  assert.equal(await safeThumb(Buffer.alloc(11)), undefined);
  const small = await safeThumb(plainPng(30, 20, [0, 0, 0, 128]));
  assert.ok(small && 'data' in small && small.tw === 30);
  // Black at an alpha of 128 lies on white: 255 − 128 leaves a grey of 127, give or take the
  // JPEG's loss.
  const grey = jpeg.decode(Buffer.from(small.data, 'base64')).data[0] ?? 0;
  assert.ok(Math.abs(grey - 127) < 3);
});

test('a thread that cannot start costs one thumbnail, not all that follow', async () => {
  // A function can't be cloned into a message to another thread, so passing it as the option makes
  // the start fail.
  const uncloneable = (() => {}) as unknown as number;
  assert.ok('late' in ((await thumbs({ maxSide: uncloneable })(plainPng(2, 2, [0, 0, 0, 255]))) ?? {}));
  assert.ok(await thumbs()(plainPng(2, 2, [0, 0, 0, 255])));
});

test('all links of a message get their pictures; others need not wait for a flood, and late ones are made next time', async () => {
  const { buildPreview } = previews();
  site['/large.jpg'] = picture('image/jpeg', plainJpeg(400, 300));
  // The fragments make twenty different links to one picture, so no card can be taken from memory.
  // Ann's link comes last, behind Eve's flood, and must still get its picture.
  const cards = await Promise.all(
    Array.from({ length: 20 }, (_, n) => buildPreview(`${base}/large.jpg#${n}`, 'eve')).concat(
      buildPreview(`${base}/page`, 'ann'),
    ),
  );
  assert.ok([...cards.slice(0, 5), cards.at(-1)].every((card) => card?.image));
  // If no card were late this would be -1, and the next check would fail on the missing card; the
  // flood has to be large enough for that.
  const late = cards.findIndex((card) => !card?.image);
  assert.equal(cards[late]?.nothumb, 'jpeg');
  assert.ok((await buildPreview(`${base}/large.jpg#${late}`, 'eve'))?.image);
});

test('remembered cards do not keep their pages in memory', async () => {
  // The flag affects contexts created after it is set, so the collector is fetched from a new one.
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  // About 440,000 bytes a page. In V8 a piece cut from a long string can keep the whole string
  // alive, so fifty short titles could hold some 22 MB; ten pages' worth is the limit below.
  const body = Buffer.from(`<title>A title of some length</title>${'<p>text</p>'.repeat(40_000)}`);
  const headers = { 'content-type': 'text/html' };
  const { buildPreview } = previews({ request: async () => ({ status: 200, headers, body }) });
  collectGarbage();
  const before = process.memoryUsage().heapUsed;
  for (let n = 0; n < 50; n++) await buildPreview(`http://site.example/${n}`);
  collectGarbage();
  const held = process.memoryUsage().heapUsed - before;
  assert.ok(held < 10 * body.length, `${held} bytes`);
});

/**
 * The samples are far smaller than 320, so the pixels come back unscaled.
 */
const pixelsOf = async (options: PngOptions) => (await decodePng(png(options), 320)).small.data;

const RED = [255, 0, 0, 255];
// The first case has one pixel a row, so its left neighbour counts as 0: none gives 9, left 0 + 9
// = 9, up 9 + 1 = 10, average 10 / 2 + 5 = 10, Paeth 10 + 10 = 20. One-bit pixels are read from
// the high bit and stretched to 0 or 255; of sixteen bits the high byte is kept.
for (const [name, options, expected] of [
  [
    'each row filter',
    { width: 1, height: 5, colour: 0, rows: [0, 9, 1, 9, 2, 1, 3, 5, 4, 10] },
    [9, 9, 10, 10, 20],
  ],
  ['one bit a pixel', { width: 3, height: 1, colour: 0, depth: 1, rows: [0, 0b01000000] }, [0, 255, 0]],
  ['sixteen bits', { width: 1, height: 1, colour: 0, depth: 16, rows: [0, 7, 255] }, [7]],
] as const) {
  test(`PNG: ${name}`, async () => {
    const data = await pixelsOf({ ...options, rows: Uint8Array.from(options.rows) });
    assert.deepEqual(
      [...data],
      expected.flatMap((grey) => [grey, grey, grey, 255]),
    );
  });
}

test('PNG: palettes, transparent colours and interlaced rows', async () => {
  // The byte 0x01 holds two pixels, entries 0 and 1 of the palette. The transparency list has one
  // value, so entry 0 becomes clear and entry 1 stays opaque.
  const indexed = { width: 2, height: 1, colour: 3, depth: 4, rows: Uint8Array.of(0, 0x01) };
  const extra = { PLTE: Uint8Array.of(1, 2, 3, 255, 0, 0), tRNS: Uint8Array.of(0) };
  assert.deepEqual([...(await pixelsOf({ ...indexed, extra }))], [1, 2, 3, 0, ...RED]);
  // Here the transparent colour is given as three 16-bit numbers; the pixel equals it and gets
  // alpha 0, but keeps its colour.
  const clear = { width: 1, height: 1, colour: 2, rows: Uint8Array.of(0, 4, 5, 6) };
  assert.deepEqual(
    [...(await pixelsOf({ ...clear, extra: { tRNS: Uint8Array.of(0, 4, 0, 5, 0, 6) } }))],
    [4, 5, 6, 0],
  );
  // Passes of a picture of 3 × 3: its corner, the column at 2 (row 0), row 2, column 1 of rows 0 and 2, then row 1.
  const rows = Uint8Array.of(0, 1, 0, 3, 0, 7, 9, 0, 2, 0, 8, 0, 4, 5, 6);
  // Passes with no pixels in so small a picture add no bytes, not even a filter: nine pixels and
  // six filters make the fifteen bytes.
  const data = await pixelsOf({ width: 3, height: 3, colour: 0, interlace: 1, rows });
  assert.deepEqual(
    [...data].filter((_, i) => i % 4 === 0),
    [1, 2, 3, 4, 5, 6, 7, 8, 9],
  );
});

test('PNG: a picture that unpacks to more than it declares is refused', async () => {
  // One pixel needs 5 bytes of rows, and 50 MB of zeros pack into little. The decoder must stop on
  // the length, not after unpacking it all.
  const bomb = png({ width: 1, height: 1, interlace: 1, rows: Buffer.alloc(50_000_000) });
  await assert.rejects(decodePng(bomb, 320), /too long/);
});

test('the route refuses bad links and haste, and says when previews are off', async (t) => {
  const fixture = await startFixture((services) => linkPreviewRoutes(services, previews()));
  t.after(fixture.close);
  const { token } = fixture.user('alice');
  const ask = (url: string) =>
    fixture.request('GET', `link-preview?url=${encodeURIComponent(url)}`, { token });
  // The last link is 2049 characters long, and is refused for its length alone.
  for (const link of ['', 'ftp://site.example/', `http://${'a'.repeat(2042)}`]) {
    assert.deepEqual(await ask(link), { status: 400, body: { error: 'нужен url http(s)' } });
  }
  assert.equal((await ask(`${base}/page`)).body.preview.title, 'Новости');
  // With the request before the loop this makes thirty good answers; the next one within the
  // minute is refused.
  for (let n = 1; n < 30; n++) assert.equal((await ask(`${base}/page`)).status, 200);
  assert.deepEqual(await ask(`${base}/page`), { status: 429, body: { error: 'слишком часто' } });
  // This clock was handed to the previews, so moving it past a minute lets the user ask again.
  clock.now += 60_001;
  assert.equal((await ask(`${base}/page`)).status, 200);
  // The setting is read at each request and comes before the check of the link: a bad one gets the
  // answer that previews are off, not a 400.
  fixture.cfg.linkPreview = false;
  assert.deepEqual((await ask('nonsense')).body, { preview: null, off: true });
});
