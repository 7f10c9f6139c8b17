import assert from 'node:assert/strict';
import { test } from 'node:test';
import { servedDomains } from '../src/administration/index.ts';
import { loadConfig } from '../src/config/index.ts';
import { createRules } from '../src/rules.ts';
import { mergeConfig, portList } from '../src/runtime/settings.ts';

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

test('a primary domain in capitals is served', () => {
  const cfg = mergeConfig({ domain: 'One.test', domains: ['two.test'] });
  const domains = servedDomains(cfg);
  assert.deepEqual(domains, ['one.test', 'two.test']);
  const rules = createRules(cfg, domains, { getAccount: () => null });
  assert.equal(rules.isLocal('bob:one.test'), true);
  assert.equal(rules.isLocal('bob:three.test'), false);
});
