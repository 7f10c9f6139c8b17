/*
 * Checks how options and environment variables are merged into the settings of a node. The first
 * test runs a table of cases through `readSettings` and compares just the fields that a case
 * names. The others look closer at the store limits, at the drive and at the variables that
 * `unreadSettings` reports. Environments are passed in as plain objects, so `process.env` plays no
 * part.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type NodeOptions, type NodeSettings, readSettings, unreadSettings } from '../src/settings.ts';

const GIB = 1024 ** 3;

// A given option beats its variable, even as `false` or 0, but an empty `group` gives way to
// `DD_GROUP`. Only certain spellings switch something on: 'yes' does not.
for (const [options, env, expected] of [
  [{}, { DD_PRIVATE: 'yes', DD_DRIVE: 'yes' }, { isPrivate: false, drive: null }],
  [
    { private: false, powBits: 0 },
    { DD_PRIVATE: '1', DD_POW_BITS: '9' },
    { isPrivate: false, powBits: 0 },
  ],
  [
    { group: '', rf: 2 },
    { DD_GROUP: 'home', DD_RF: '5' },
    { group: 'home', rf: 2 },
  ],
  [{}, { DD_BOOT: 'false' }, { boot: null }],
  [{}, { DD_SEEDS: ' http://a/ ,,http://b' }, { seeds: ['http://a', 'http://b'] }],
  [{}, { DD_PORT: '9000' }, { publicUrl: 'http://127.0.0.1:9000', hasPublicUrl: false }],
  [{ publicUrl: 'http://x/' }, {}, { publicUrl: 'http://x', hasPublicUrl: true }],
  // The runtime would run such a period every millisecond.
  [
    {},
    { DD_GOSSIP_MS: '0', DD_HEAL_MS: 'soon', DD_SWEEP_MS: '1e12' },
    { gossipMs: 30_000, healMs: 20_000, sweepMs: 60_000 },
  ],
  [{ gossip: false, heal: false }, {}, { gossipMs: null, healMs: null }],
] as [NodeOptions, Record<string, string>, Partial<NodeSettings>][]) {
  test(`settings: ${JSON.stringify(options)} ${JSON.stringify(env)}`, () => {
    const settings = readSettings(options, env);
    // Laying `expected` over the settings changes nothing if they already agree, so fields that a
    // case leaves out are not compared.
    assert.deepEqual({ ...settings, ...expected }, settings);
  });
}

test('store limits come from positive numbers only', () => {
  const maxBytes = (options: NodeOptions, text: string) =>
    readSettings(options, { DD_MAX_BYTES: text }).limits.maxBytes;
  // An option of 0 is passed over like a bad variable, so the 7 counts; a positive option, 8, wins
  // over it.
  assert.deepEqual(
    [
      maxBytes({}, '-5'),
      maxBytes({}, '0'),
      maxBytes({}, '7'),
      maxBytes({ maxBytes: 0 }, '7'),
      maxBytes({ maxBytes: 8 }, '7'),
    ],
    [2 * GIB, 2 * GIB, 7, 7, 8],
  );
});

test('settings of the drive', () => {
  const drive = (env: Record<string, string>) => readSettings({}, { DD_DRIVE: '1', ...env }).drive;
  // A period that is too short is raised to a minute, whereas 0 yields two minutes.
  assert.equal(drive({ DD_DRIVE_ECON_MS: '30000' })?.economyMs, 60_000);
  assert.equal(drive({ DD_DRIVE_ECON_MS: '0' })?.economyMs, 120_000);
  for (const off of ['OFF', '  ']) assert.equal(drive({ DD_DRIVE_ECON_URL: off })?.economyUrl, null);
  // Text that is no number gives 0 bytes here, not the 20 GiB that an empty value gives.
  assert.deepEqual(
    ['0', '0.5', 'much', ''].map((gib) => drive({ DD_DRIVE_LOCAL_GB: gib })?.localBytes),
    [0, GIB / 2, 0, 20 * GIB],
  );
});

test('values that nothing reads are named', () => {
  const env = { DD_MAX_BYTES: '10GB', DD_PRIVATE: 'yes', DD_DRIVE: '1', DD_RF: '3', DD_PORT: '' };
  assert.deepEqual(
    unreadSettings(env).map((text) => text.split(':')[0]),
    ['DD_MAX_BYTES', 'DD_PRIVATE'],
  );
});
