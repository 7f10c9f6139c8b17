import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loadAdminSettings, servedDomains } from '../src/administration/index.ts';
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

test('domains: capitals are none, and for each counts who has changed it last', () => {
  let meta: string | null = null;
  const store = { _meta: (_key: string, value?: string) => (meta = value ?? meta) };
  const names = (text: string) => (text.match(/\w+/g) ?? []).map((name) => `${name}.test`);
  for (const [what, domain, domains, own, saved, served] of [
    ['nobody lists any', 'One.test', [], 'one two', '', 'one two'],
    ['the operator does', 'one.test', ['Two.test'], 'one two three', '', 'one two'],
    ['an administrator adds one', 'one.test', ['two.test'], '', 'one two three', 'one two three'],
    ['it moves away', 'one.test', ['two.test'], '', 'one two', 'one two'],
    ['the domain changes', 'four.test', ['two.test'], '', '', 'four one two'],
    ['and once more', 'five.test', ['two.test'], '', '', 'five four one two'],
    ['one moves away, another comes', 'five.test', ['six.test'], '', '', 'five four one six'],
    ['the operator lists none', 'five.test', [], 'two six', '', 'five four one six'],
    ['and then all', 'one.test', ['five.test', 'one.test'], '', '', 'one five'],
  ] as const) {
    const settings = loadAdminSettings(store, () => {});
    if (saved) settings.change((draft) => Object.assign(draft, { domains: names(saved) }));
    const cfg = mergeConfig({ domain, domains: [...domains] });
    const list = servedDomains(cfg, names(own), settings);
    assert.deepEqual(list, names(served), what);
    assert.equal(createRules(cfg, list, { getAccount: () => null }).isLocal(`bob:${list.at(-1)}`), true);
  }
});
