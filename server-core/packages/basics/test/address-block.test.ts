import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addressBlock } from '@tarvesk/basics/address-block';

for (const [address, block] of [
  ['203.0.113.7', '203.0.113.7'],
  ['::ffff:203.0.113.7', '203.0.113.7'],
  ['2001:db8:0:7:1:2:3:4', '2001:db8:0:7::/64'],
  ['2001:DB8::7:1:2:3:4', '2001:db8:0:7::/64'],
  ['fe80::1%eth0', 'fe80:0:0:0::/64'],
  ['::1', '0:0:0:0::/64'],
  ['no address', 'no address'],
] as const)
  test(`the callers of ${address} count as ${block}`, () => assert.equal(addressBlock(address), block));
