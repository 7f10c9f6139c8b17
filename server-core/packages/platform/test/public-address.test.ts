import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isPublicAddress } from '@tarvesk/platform';

const PUBLIC = ['8.8.8.8', '172.32.0.1', '100.128.0.1', '2a00:1450::1', '::ffff:8.8.8.8', '64:ff9b::808:808'];
const NOT_PUBLIC = [
  '0.0.0.0',
  '10.0.0.5',
  '100.64.0.1',
  '127.8.8.8',
  '169.254.169.254',
  '172.16.0.1',
  '192.168.1.1',
  '192.0.0.8',
  '198.18.0.1',
  '198.51.100.7',
  '224.0.0.1',
  '255.255.255.255',
  '::',
  '::1',
  '::8.8.8.8',
  '::ffff:10.0.0.5',
  '::ffff:7f00:1',
  '64:ff9b::a00:5',
  '64:ff9b::5',
  'fc00::1',
  'fd12::1',
  'fe80::1',
  'fec0::1',
  'fe80::1%eth0',
  'ff02::1',
  '2001:db8::1',
  '2002:808:808::1',
  'example.org',
  '',
];

test('only addresses of the public internet are public', () => {
  assert.deepEqual([...PUBLIC, ...NOT_PUBLIC].filter(isPublicAddress), PUBLIC);
});
