import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { test } from 'node:test';
import { loadConfig } from '../src/config/index.ts';
import { createClientIp } from '../src/http/client-ip.ts';
import { createRules } from '../src/rules.ts';
import { portList } from '../src/runtime/listeners.ts';
import { mergeConfig } from '../src/runtime/settings.ts';

test('the ports to listen on', () => {
  for (const [overrides, ports] of [
    [{ ports: [8801, 8801, 0] }, [8801]],
    [{ port: 9000 }, [9000]],
    [{ port: 0 }, []],
    [{}, loadConfig({}).ports],
  ] as const) {
    const given = structuredClone(overrides) as Parameters<typeof mergeConfig>[0];
    assert.deepEqual(portList(mergeConfig(given), given), ports);
  }
});

test("the client's address: headers count from a trusted proxy only, and IPv4 is written as such", () => {
  for (const [remoteAddress, headers, expected, onlyHeader] of [
    ['::ffff:10.0.0.2', { 'x-real-ip': '1.1.1.1' }, '10.0.0.2'],
    ['::ffff:10.0.0.1', { 'x-real-ip': '1.1.1.1', 'x-forwarded-for': '2.2.2.2' }, '1.1.1.1'],
    ['10.0.0.1', { 'x-forwarded-for': ' 2.2.2.2 , 3.3.3.3' }, '3.3.3.3'],
    ['10.0.0.1', { 'x-forwarded-for': '2.2.2.2, 3.3.3.3, 10.0.0.1' }, '3.3.3.3'],
    ['10.0.0.1', { 'cf-connecting-ip': '6.6.6.6', 'x-real-ip': '1.1.1.1' }, '1.1.1.1', 'X-Real-IP'],
    ['10.0.0.1', { 'cf-connecting-ip': '6.6.6.6' }, '10.0.0.1', 'X-Real-IP'],
    ['10.0.0.1', {}, '10.0.0.1'],
    [undefined, {}, ''],
  ] as const) {
    const request = { socket: { remoteAddress }, headers } as unknown as IncomingMessage;
    assert.equal(createClientIp(['10.0.0.1'], onlyHeader)(request), expected);
  }
});

test('a primary domain in capitals is served, and its administrators are known', () => {
  const cfg = { domain: 'One.test', admins: ['alice'], trustedProxies: [] };
  const rules = createRules(cfg, ['One.test', 'two.test'], { getAccount: () => null });
  assert.equal(rules.isLocal('bob:one.test'), true);
  assert.equal(rules.isAdminUser('alice:one.test'), true);
  assert.equal(rules.isLocal('bob:three.test'), false);
});
