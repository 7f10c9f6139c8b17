import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createUdpFleet, DEFAULT_UDP } from '../../src/calls/index.ts';

test('the address for UDP calls is looked for again soon when no name server has answered', async () => {
  const clock = { now: 1_000_000 };
  let answer: string | null = 'ETIMEOUT';
  const fleet = createUdpFleet({
    domain: 'a.test',
    settings: () => DEFAULT_UDP,
    async lookup() {
      if (answer) throw Object.assign(new Error(answer), { code: answer });
      return [{ address: '192.0.2.1', family: 4 }];
    },
    now: () => clock.now,
  });
  const hosts: string[] = [];
  for (const [pass, next] of [
    [0, null],
    [60_000, 'ETIMEOUT'],
    [3_600_000, 'ENOTFOUND'],
    [60_000, null],
    [60_000, null],
  ] as const) {
    clock.now += pass;
    hosts.push(await fleet.udpAutoHost());
    answer = next;
  }
  assert.deepEqual(hosts, ['a.test', 'udp.a.test', 'udp.a.test', 'a.test', 'a.test']);
});
