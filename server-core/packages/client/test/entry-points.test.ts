import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyBootstrap,
  type BootstrapDoc,
  type BootstrapSource,
  b64uToBytes,
  bootstrapSources,
  bytesToB64u,
  DOH_RESOLVERS,
  encodeTxt,
  fetchBootstrap,
  parseDohTxt,
  verifyBootstrap,
} from '@tarvesk/client/entry-points';
import { canonicalJson } from '@tarvesk/crypto';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Sign } from '@tarvesk/crypto/primitives';

const NOW = 1_800_000_000;
const DAY = 86_400;
const maintainer = ed25519Pair();
const pubs = ['00'.repeat(32), bytesToHex(maintainer.publicKey)];

function signed(fields: object = {}): BootstrapDoc {
  const doc = { kind: 'bootstrap', v: 1, at: NOW - DAY, exp: NOW + DAY, ...fields };
  const sig = bytesToHex(ed25519Sign(maintainer.privateKey, utf8(canonicalJson(doc))));
  return { ...doc, sig } as BootstrapDoc;
}

test('a document counts when a maintainer signed it for this time, and no newer one was seen', () => {
  for (const [doc, prevAt, why] of [
    [signed(), 0, undefined],
    [signed(), NOW - DAY, undefined],
    [signed(), NOW - DAY + 1, 'older'],
    [signed({ exp: NOW - 1 }), 0, 'expired'],
    [signed({ at: NOW + 2 * DAY }), 0, 'future'],
    [{ ...signed(), exp: NOW + 2 * DAY }, 0, 'sig'],
    [{ ...signed(), sig: 'zz' }, 0, 'sig'],
    [signed({ at: '1' }), 0, 'shape'],
    [null, 0, 'shape'],
  ] as const) {
    const { ok, ...rest } = verifyBootstrap(doc, pubs, { now: NOW, prevAt });
    assert.deepEqual({ ok, ...rest }, why ? { ok: false, why } : { ok: true });
  }
});

test('it travels in the pieces of a DNS record', () => {
  const doc = signed({ note: 'Новые адреса '.repeat(30) });
  const { text, parts } = encodeTxt(doc);
  assert.ok(parts.length > 2 && parts.every(({ length }) => length <= 255));
  const answer = (data: string, type: unknown = 16) => ({
    Answer: [
      { type: 5, data: 'x' },
      { type, data },
    ],
  });
  assert.deepEqual(parseDohTxt(answer(parts.map((part) => `"${part}"`).join(' '))), doc);
  assert.deepEqual(parseDohTxt(answer(` ${text}\n`, 'TXT')), doc);
  for (const bad of [null, {}, answer('"?"'), answer(bytesToB64u(utf8('[1]')))]) {
    assert.equal(parseDohTxt(bad), null);
  }
  assert.throws(() => b64uToBytes('a.b'), { message: 'base64' });
  assert.deepEqual(b64uToBytes('-_+/=='), b64uToBytes('+/-_'));
});

test('the first valid document wins, whatever the other sources do', async () => {
  const sources = bootstrapSources(['https://a.test/', '', 'https://b.test'], 'entry.test');
  assert.equal(sources.length, DOH_RESOLVERS.length + 2);
  assert.match(sources[0]?.url ?? '', /\?name=entry\.test&type=TXT$/);

  const asked: string[] = [];
  const search = (answers: Record<string, () => Response | Promise<Response>>, more: object = {}) =>
    fetchBootstrap({
      sources: Object.keys(answers).map((url): BootstrapSource => ({ kind: 'https', url })),
      fetch: async (url) => {
        asked.push(url);
        return answers[url]?.() ?? new Response();
      },
      pubs,
      staggerMs: 300,
      now: () => NOW * 1000,
      ...more,
    });
  const json =
    (doc: object, headers = {}) =>
    () =>
      Response.json(doc, { headers });
  const endless = () =>
    new Response(new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(9999).fill(32)) }));

  const found = await search({
    hangs: () => new Promise<Response>(() => {}),
    endless,
    expired: json(signed({ exp: NOW - 1 })),
    valid: json(signed()),
    late: json(signed()),
  });
  assert.deepEqual([found?.source, found?.skew], ['valid', null]);
  assert.deepEqual(asked.includes('late'), false);

  // The device's clock is two days fast: the source's own tells the time.
  const date = new Date((NOW - 2 * DAY) * 1000).toUTCString();
  const old = signed({ at: NOW - 4 * DAY, exp: NOW - DAY });
  assert.equal((await search({ old: json(old, { date }) }))?.skew, -2 * DAY);
  assert.equal(await search({ old: json(old), endless }), null);
  assert.equal(await search({}), null);
});

test('only protected addresses are taken over', () => {
  const updateBases = { main: 'https://m', ru: 'https://r', world: 'https://w' };
  const bankBases = { direct: 'https://d', ru: 'https://r' };
  const mirrors: string[][] = [];
  const targets = { updateBases, bankBases, setMirrors: (list: string[]) => mirrors.push(list) };
  const doc = signed({
    update: { main: 'http://new', ru: 'https://r', world: 'https://new/path', other: 'https://x' },
    bank: { direct: 'https://new' },
    mirrors: ['ftp://x', 'https://one', 'https://t wo'],
  });
  assert.deepEqual(applyBootstrap(doc, targets), ['update.world', 'bank.direct', 'mirrors']);
  assert.deepEqual(updateBases, { main: 'https://m', ru: 'https://r', world: 'https://new/path' });
  assert.deepEqual([bankBases.direct, mirrors], ['https://new', [['https://one']]]);
  assert.deepEqual(applyBootstrap(signed({ mirrors: ['http://x'] }), targets), []);
});
