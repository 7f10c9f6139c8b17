/** Chunks put on a node's drive hub and read again, beside a bare server that hashes and writes the same bytes. */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { inParallel } from '@tarvesk/basics';
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { createHttpClient, isMain, readBody } from '@tarvesk/platform';
import { TIMING } from '../server-core/packages/deaddrop/src/drive/constants.ts';
import { freePort } from '../tests/ports.ts';
import { startProgram, temporaryFolder } from './homeserver/process.ts';
import { type BenchRow, beside, inTurn, perSecond } from './row.ts';

const WORKER = new URL('../server-core/packages/deaddrop/test/drive/worker.ts', import.meta.url).pathname;
const KIB = 1024;
const MIB = 1024 * KIB;
const ROUNDS = 5;
const AT_ONCE = 16;
const HEALED = 4000;

const http = createHttpClient({ allowPrivate: true });

interface Target {
  readonly url: string;
  readonly put: (chunk: Chunk) => Promise<unknown>;
  readonly read: (chunk: Chunk) => Promise<unknown>;
}

async function request(url: string, body?: Buffer): Promise<Buffer> {
  const method = body ? 'PUT' : 'GET';
  const reply = await http.request({
    url,
    method,
    timeoutMs: 60_000,
    maxBytes: 4 * MIB,
    ...(body && { body, headers: { 'x-drive-owner': 'srv:bench.test' } }),
  });
  if (reply.status !== 200) throw new Error(`${method} ${url}: ${reply.status}`);
  return reply.body;
}

interface Chunk {
  readonly id: string;
  readonly bytes: Buffer;
}

const fresh = (count: number, length: number): Chunk[] =>
  Array.from({ length: count }, () => {
    const bytes = randomBytes(length);
    return { id: bytesToHex(blake3(bytes)), bytes };
  });

/** How many chunks a second `work` handles. */
const rate = (chunks: readonly Chunk[], work: (chunk: Chunk) => Promise<unknown>): Promise<number> =>
  perSecond(chunks.length, () => inParallel(chunks, AT_ONCE, work));

async function startTarget(env: Record<string, string>): Promise<Target> {
  const port = await freePort();
  await startProgram(import.meta.filename, port, { DD_PORT: String(port), ...env });
  const url = `http://127.0.0.1:${port}/drive`;
  return {
    url,
    put: ({ bytes }) => request(`${url}/put`, bytes),
    read: ({ id }) => request(`${url}/get/${id}`),
  };
}

export async function run(): Promise<BenchRow[]> {
  const env = { DD_DATA: temporaryFolder(), DD_HOST: '127.0.0.1', DD_DRIVE: '1', DD_DRIVE_RF: '2' };
  const node = await startTarget({ ...env, DD_BOOT: '0', DD_DRIVE_ECON_URL: 'off', DD_AUTOUPDATE: '0' });
  const floor = await startTarget({ BARE_FOLDER: temporaryFolder() });
  // Healing is measured first, while the drive is empty.
  const filling = await whileHealing(node);
  const rows: BenchRow[] = [];
  for (const [name, count, bytes] of [
    ['64 KiB', 1000, 64 * KIB],
    ['2 MiB', 60, 2 * MIB],
  ] as const) {
    let chunks: Chunk[] = [];
    const rates = await inTurn(ROUNDS, {
      put() {
        chunks = fresh(count, bytes);
        return rate(chunks, node.put);
      },
      read: () => rate(chunks, node.read),
      barePut: () => rate(chunks, floor.put),
      bareRead: () => rate(chunks, floor.read),
    });
    rows.push(
      beside(`chunks of ${name} put`, '/s', rates.put, rates.barePut, '>= 0.7'),
      beside(`chunks of ${name} read`, '/s', rates.read, rates.bareRead, '>= 0.7'),
    );
  }
  return [...rows, filling];
}

/** Starts a drive as a process of its own. It keeps its chunks in memory. */
function startDrive(node: string): { stop(): void } {
  const worker = spawn(process.execPath, [WORKER, '--node', node, '--gb', '100'], { stdio: 'ignore' });
  return { stop: () => worker.kill('SIGKILL') };
}

/** Puts chunks while a second drive gets a copy of everything that the first one has. */
async function whileHealing(node: Target): Promise<BenchRow> {
  const puts = (count: number) => rate(fresh(count, 64 * KIB), node.put);
  const health = async () => JSON.parse(String(await request(`${node.url}/health`)));
  const until = async (isSo: () => Promise<boolean>) => {
    while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 100));
  };
  const drives = [startDrive(new URL(node.url).origin)];
  try {
    await until(async () => (await health()).fleetDrives === 1);
    await puts(HEALED);
    const calm = [await puts(500), await puts(500), await puts(500)];
    drives.push(startDrive(new URL(node.url).origin));
    await until(async () => (await health()).recovery.active);
    const busy = [await puts(500), await puts(500), await puts(500)];
    const { clean, total } = (await health()).chunks;
    if (clean === total) throw new Error('healed before the last put');
    return beside('chunks of 64 KiB put while a drive is filled', '/s', busy, calm, '>= 0.5');
  } finally {
    for (const drive of drives) drive.stop();
  }
}

/** The floor: a server that hashes each chunk and writes it safely, and later reads, hashes and sends it. */
function serveBare(port: number, folder: string): void {
  createServer(async (req, res) => {
    if (req.method === 'PUT') {
      const bytes = await readBody(req, 4 * MIB, '');
      const id = bytesToHex(blake3(bytes));
      await writeFile(join(folder, id), bytes, { flush: true });
      res.end(JSON.stringify({ id }));
    } else if (req.url === '/health') res.end();
    else {
      const bytes = await readFile(join(folder, req.url?.split('/').at(-1) ?? ''));
      blake3(bytes);
      res.end(bytes);
    }
  }).listen(port, '127.0.0.1');
}

if (isMain(import.meta.url)) {
  const { DD_PORT, BARE_FOLDER } = process.env;
  // The node heals after a second and always gives fresh health figures, so that the measurement doesn't wait for them.
  Object.assign(TIMING, { HEAL_MS: 1000, HEALTH_CACHE_MS: 0 });
  if (BARE_FOLDER) serveBare(Number(DD_PORT), BARE_FOLDER);
  // A node starts only when a port is given. If this file were run by hand, it would be a real node, open to all.
  else if (DD_PORT)
    await import('../server-core/packages/deaddrop/src/console.ts').then(({ runConsole }) => runConsole());
}
