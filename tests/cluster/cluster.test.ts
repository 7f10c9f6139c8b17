import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { makeCertificate } from '../certificate.ts';
import { emptyFolder } from '../folder.ts';
import { eventually } from '../homeserver-process.ts';
import { kill } from '../kill.ts';
import { freePorts } from '../ports.ts';
import { DNS_TOKEN, startDnsProvider } from './dns-provider.ts';
import type { Command } from './node-entry.ts';

const DOMAIN = 'cluster.test';
const FOREIGN = '203.0.113.9';
const ENTRY = new URL('./node-entry.ts', import.meta.url);

async function startNode(t: TestContext, overrides: object, certificate: string) {
  const child: ChildProcess = fork(ENTRY, {
    env: { HOMESERVER_OVERRIDES: JSON.stringify(overrides), NODE_EXTRA_CA_CERTS: certificate },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  t.after(() => kill(child));
  await once(child, 'message');
  const waiting = new Map<number, (answer: unknown) => void>();
  child.on('message', ({ id, answer }: { id: number; answer: unknown }) => waiting.get(id)?.(answer));
  let asked = 0;
  // biome-ignore lint/suspicious/noExplicitAny: the scenario knows what each command answers
  const ask = (command: Command, argument?: unknown): Promise<any> => {
    const id = ++asked;
    child.send([id, command, argument]);
    return new Promise((resolve) => waiting.set(id, resolve));
  };
  return { ask, kill: () => kill(child) };
}

test('three nodes of one domain: the journal reaches all, and when one dies its address leaves the DNS', async (t) => {
  const folder = emptyFolder(t);
  const provider = await startDnsProvider(DOMAIN, [FOREIGN]);
  t.after(provider.close);
  // One certificate for the domain. The nodes are told to trust it.
  const certificate = makeCertificate(folder, DOMAIN);
  const addresses = ['127.0.0.1', '127.0.0.2', '127.0.0.3'];
  const ports = await freePorts(addresses.length);
  const lines = addresses.map((ip, at) => `${ip}:${ports[at]} de n${at + 1}.${DOMAIN}`);
  const start = (at: number) => {
    const dns = { enabled: true, api: provider.url, token: DNS_TOKEN, zone: DOMAIN, downSeconds: 0.01 };
    const cluster = { enabled: true, nodes: lines, selfIp: addresses[at], dns };
    const [port] = ports.slice(at, at + 1);
    const storePath = join(folder, String(at), 'store.json');
    const overrides = { domain: DOMAIN, port, tlsPorts: [port], storePath, cluster, ...certificate };
    return startNode(t, overrides, certificate.tlsCert);
  };
  const [first, second, third] = await Promise.all([start(0), start(1), start(2)]);
  const nodes = [first, second, third];

  for (const node of nodes) {
    const lookAround = () => node.ask('tick').then(() => node.ask('status'));
    const { isManager } = await eventually(lookAround, (status) =>
      status.nodes.every(
        (other: { alive: boolean; keyResolved: boolean }) => other.alive && other.keyResolved,
      ),
    );
    assert.equal(isManager, node === first);
  }
  await eventually(
    async () => {
      await first.ask('tick');
      return provider.addresses();
    },
    (held) => held.length === 4,
  );

  const users = Array.from({ length: 12 }, (_, at) => `user${at}:${DOMAIN}`);
  const owners = new Set(await Promise.all(users.map(async (user) => second.ask('owner', user))));
  assert.equal(owners.size, 3, 'each node numbers the entries of some users');
  for (const user of users) {
    const written = await second.ask('write', { user, kind: 'dm', data: { user } });
    assert.deepEqual([written.seq, written.acked], [1, true]);
  }
  const sameJournals = (on: readonly { ask: typeof first.ask }[], entries: number) =>
    eventually(
      () => Promise.all(on.map(({ ask }) => ask('journal'))),
      (journals) => new Set(journals).size === 1 && journals[0].split('|').length === entries,
    );
  await sameJournals(nodes, users.length);

  await first.kill();
  await Promise.all([second.ask('tick'), third.ask('tick')]);
  const writable = [];
  for (const user of users) if ((await second.ask('owner', user)) !== addresses[0]) writable.push(user);
  for (const user of writable) assert.equal((await third.ask('write', { user, kind: 'dm' })).seq, 2);
  await sameJournals([second, third], users.length + writable.length);
  await eventually(
    async () => {
      await second.ask('tick');
      return provider.addresses();
    },
    (held) => !held.includes('127.0.0.1'),
  );
  assert.deepEqual(provider.addresses(), ['127.0.0.2', '127.0.0.3', FOREIGN]);

  // The node comes back with an empty journal, and gets everything from the others.
  const returned = await start(0);
  await returned.ask('tick');
  await sameJournals([returned, second, third], users.length + writable.length);
  assert.deepEqual(provider.refused, []);
});
