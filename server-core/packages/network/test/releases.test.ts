/*
 * Checks the rules by which an update is accepted and fetched. A manifest is reduced to one
 * canonical text, which is signed and later verified. The remaining tests cover the steps around
 * that: whether a version is newer, where its package lies, whether the manifest has expired and
 * which file suits the platform. Key pairs are random, so only the canonical text is compared
 * literally.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import {
  canonicalManifest,
  cmpVersion,
  isExpired,
  isNewer,
  mirrorUrl,
  pickFile,
  signManifest,
  verifyManifest,
} from '@tarvesk/network/releases';

const pair = () => {
  const { privateKey, publicKey } = ed25519Pair();
  return { secret: bytesToHex(privateKey), pub: bytesToHex(publicKey) };
};

test('a manifest counts only as it was signed, whatever the order of its keys', () => {
  const [a, b] = [pair(), pair()];
  // JavaScript lists keys that look like whole numbers in rising order, so 9 comes before 10 in
  // the canonical text, though sorting as text would put "10" first. The `sig` inside `files` is
  // signed like any other field; only the outer one is left out.
  const manifest = {
    version: '2.1.50',
    notes: 'новое',
    files: { 10: {}, 9: { sig: 'inside' } },
    extra: [1, null],
  };
  const signed = signManifest(manifest, b.secret);
  const reordered = Object.fromEntries(Object.entries(signed).reverse());
  assert.equal(
    canonicalManifest(reordered),
    '{"extra":[1,null],"files":{"9":{"sig":"inside"},"10":{}},"notes":"новое","version":"2.1.50"}',
  );
  // One matching key of a list is enough, in capitals too, and a malformed neighbour does no harm.
  // A genuine signature doesn't help a manifest without a version.
  for (const [name, value, keys, counts] of [
    ['itself', reordered, b.pub, true],
    ['one key of a list, another malformed', signed, ['xyz', a.pub, b.pub.toUpperCase()], true],
    ['a foreign key', signed, a.pub, false],
    ['a changed note', { ...signed, notes: 'old' }, b.pub, false],
    ['a field that nobody reads', { ...signed, extra: [2, null] }, b.pub, false],
    ['no version', signManifest({ notes: '' }, b.secret), b.pub, false],
    ['an empty version', signManifest({ version: '' }, b.secret), b.pub, false],
    ['a signature that is no text', { ...signed, sig: 5 }, b.pub, false],
    ['nothing', null, b.pub, false],
  ] as const)
    assert.equal(verifyManifest(value, keys), counts, name);
});

test('versions are compared by their numbers', () => {
  // Missing parts count as zero, so 2.1 equals 2.1.0. A part with a suffix loses its number:
  // 2.1.50-beta ranks below 2.1.1.
  for (const [a, b, order] of [
    ['2.1.10', '2.1.9', 1],
    ['3', '2.9.9', 1],
    ['2.1', '2.1.0', 0],
    ['2.1.50-beta', '2.1.1', -1],
    [undefined, '0.0.1', -1],
  ] as const) {
    assert.equal(cmpVersion(a, b), order, `${a} ${b}`);
    // The sum avoids a trap: for equal versions `-order` would be -0, which a strict comparison
    // tells apart from 0.
    assert.equal(cmpVersion(b, a) + order, 0, `${b} ${a}`);
    assert.equal(isNewer(a, b), order === 1);
  }
});

test('a package comes from the mirror that served the manifest', () => {
  // A feed inside `api` has its packages one folder higher, other feeds have them alongside. Only
  // the file name is taken from the URL, without its query. A URL that names no file stays
  // unchanged.
  for (const [feed, url, expected] of [
    ['https://b.test/update/api/m.json', 'https://a.test/x/app.zip?v=1', 'https://b.test/update/app.zip'],
    ['https://b.test/download/m.json', 'app.zip', 'https://b.test/download/app.zip'],
    ['https://b.test/update/api/m.json', 'https://a.test/x/', 'https://a.test/x/'],
  ] as const)
    assert.equal(mirrorUrl(feed, url), expected);
});

test('expiry and platform', () => {
  assert.equal(isExpired({ expires: '2030-01-01' }, Date.parse('2030-01-02')), true);
  // An expiry date that can't be read doesn't make a manifest expire.
  assert.equal(isExpired({ expires: 'soon' }, Date.now()), false);
  const files = { linux: { name: 'a.AppImage', sha256: 'ab' }, mac: { name: 'a.dmg' } };
  // An unknown system gets the Linux file. The Mac entry has no `sha256`, so nothing is offered
  // there.
  assert.equal(pickFile({ files }, 'freebsd')?.platform, 'linux');
  assert.equal(pickFile({ files }, 'darwin'), null);
});
