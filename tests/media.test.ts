/** A large file goes from one homeserver to another, while each server is killed with the file half-way. */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { eventually, type HomeserverProcess, homeserverProcess, type User } from './homeserver-process.ts';
import { freePort } from './ports.ts';

const MIB = 1024 * 1024;
const PART = 2 * MIB;
const FILE = 160 * MIB + 5;
const CONNECTIONS = 6;

const offsets = Array.from({ length: Math.ceil(FILE / PART) }, (_, part) => part * PART);
const contentAt = (offset: number) =>
  new Uint8Array(Math.min(PART, FILE - offset)).fill((offset / PART) % 251);

/** Moves all parts of the file as clients do: a few at once, and again those that had no answer. */
async function eachPart(carry: (offset: number) => Promise<void>): Promise<void> {
  const waiting = offsets.values();
  const connection = async (): Promise<void> => {
    for (const offset of waiting) {
      await eventually(
        () => carry(offset).then(() => null, String),
        (failure) => failure === null,
      );
    }
  };
  await Promise.all(Array.from({ length: CONNECTIONS }, connection));
}

async function start(t: TestContext) {
  const ports = { 'one.test': await freePort(), 'two.test': await freePort() };
  const addresses = Object.entries(ports).map(([domain, port]) => [domain, `http://127.0.0.1:${port}`]);
  const env = { TARVESK_RESOLVER: JSON.stringify(Object.fromEntries(addresses)) };
  const open = async (domain: keyof typeof ports) => {
    const server = homeserverProcess(t, domain, env);
    await server.start(ports[domain]);
    const restart = () => server.kill().then(() => server.start(ports[domain]));
    return { server, restart, user: await server.register('user') };
  };
  return [await open('one.test'), await open('two.test')] as const;
}

async function upload(user: User, meanwhile?: (offset: number) => void): Promise<string> {
  const uploadId = createHash('md5').update(String(Math.random())).digest('hex');
  await eachPart(async (offset) => {
    meanwhile?.(offset);
    const path = `media/chunk?uploadId=${uploadId}&mode=at&off=${offset}`;
    const { status } = await user.transfer(path, { method: 'POST', body: contentAt(offset) });
    assert.equal(status, 200);
  });
  return String((await user.call('media/finish', { uploadId, size: FILE })).mediaId);
}

const download = (user: User, file: string): Promise<void> =>
  eachPart(async (offset) => {
    const expected = contentAt(offset);
    const range = `bytes=${offset}-${offset + expected.length - 1}`;
    const reply = await user.transfer(`media/raw?id=${file}`, { headers: { range } });
    assert.equal(reply.status, 206);
    assert.ok(Buffer.from(await reply.arrayBuffer()).equals(expected));
  });

/** By how much the servers' memory grows at most while the work runs. */
async function growthDuring(servers: readonly HomeserverProcess[], work: Promise<unknown>): Promise<number> {
  const before = servers.map((server) => server.residentBytes());
  let growth = 0;
  const look = setInterval(() => {
    for (const [index, server] of servers.entries())
      growth = Math.max(growth, server.residentBytes() - (before[index] ?? 0));
  }, 20);
  await work.finally(() => clearInterval(look));
  return growth;
}

test('a large file survives the end of every server that carries it', async (t) => {
  const [one, two] = await start(t);
  let restarted: Promise<void> | undefined;
  const id = await upload(one.user, (offset) => {
    if (offset > FILE / 3) restarted ??= one.restart();
  });
  await restarted;
  await download(one.user, id);

  const arriving = () => two.user.call(`media/head?id=${id}&origin=one.test`);
  const halfWay = () => eventually(arriving, ({ received }) => Number(received) > FILE / 4);
  await one.user.call('media/federate', { mediaId: id, toDomain: 'two.test' });
  await halfWay();
  await two.restart();
  await eventually(
    () => one.user.call(`media/push-status?mediaId=${id}`),
    ({ done }) => done,
  );
  await one.server.drainOutbox();
  await halfWay();
  // The restarted server goes on sending the file by itself.
  await one.restart();
  await eventually(arriving, ({ present }) => present);
  await download(two.user, `${id}&origin=one.test`);
});

test('a large file passes through without staying in memory', {
  skip: !existsSync('/proc/self'),
}, async (t) => {
  const [one, two] = await start(t);
  const carried = async (): Promise<void> => {
    const id = await upload(one.user);
    await one.user.call('media/federate', { mediaId: id, toDomain: 'two.test' });
    await eventually(
      () => two.user.call(`media/head?id=${id}&origin=one.test`),
      ({ present }) => present,
    );
    await download(two.user, `${id}&origin=one.test`);
  };
  const growth = await growthDuring([one.server, two.server], carried());
  assert.ok(growth < 64 * MIB, `${growth / MIB} MiB`);
});
