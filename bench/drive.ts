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
import { type BenchRow, besideRounds } from './row.ts';

const WORKER = new URL('../server-core/packages/deaddrop/test/drive/worker.ts', import.meta.url).pathname;
const KIB = 1024;
const MIB = 1024 * KIB;
const ROUNDS = 5;
const AT_ONCE = 16;
const HEALED = 4000;

const http = createHttpClient({ allowPrivate: true });

interface Target {
  put: string;
  get: string;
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

/** Chunks a second. */
async function rate(chunks: readonly Buffer[], work: (chunk: Buffer) => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await inParallel(chunks, AT_ONCE, work);
  return chunks.length / ((performance.now() - began) / 1000);
}

const fresh = (count: number, bytes: number): Buffer[] =>
  Array.from({ length: count }, () => randomBytes(bytes));

/** Chunks a second, put and then read. */
async function putAndGet({ put, get }: Target, count: number, bytes: number): Promise<[number, number]> {
  const chunks = fresh(count, bytes);
  const ids = new Map<Buffer, string>(chunks.map((chunk) => [chunk, bytesToHex(blake3(chunk))]));
  return [
    await rate(chunks, (chunk) => request(put, chunk)),
    await rate(chunks, (chunk) => request(get + ids.get(chunk))),
  ];
}

async function startTarget(env: Record<string, string>): Promise<Target> {
  const port = await freePort();
  await startProgram(import.meta.filename, port, { DD_PORT: String(port), ...env });
  return { put: `http://127.0.0.1:${port}/drive/put`, get: `http://127.0.0.1:${port}/drive/get/` };
}

export async function run(): Promise<BenchRow[]> {
  const env = { DD_DATA: temporaryFolder(), DD_HOST: '127.0.0.1', DD_DRIVE: '1', DD_DRIVE_RF: '2' };
  const node = await startTarget({ ...env, DD_BOOT: '0', DD_DRIVE_ECON_URL: 'off', DD_AUTOUPDATE: '0' });
  const floor = await startTarget({ BARE_FOLDER: temporaryFolder() });
  // First, while there is nothing else to heal.
  const filling = await whileHealing(node);
  const rows: BenchRow[] = [];
  for (const [name, count, bytes] of [
    ['64 KiB', 1000, 64 * KIB],
    ['2 MiB', 60, 2 * MIB],
  ] as const) {
    const rounds: [number, number][][] = [];
    for (let round = 0; round < ROUNDS; round++)
      rounds.push([await putAndGet(node, count, bytes), await putAndGet(floor, count, bytes)]);
    const [unit, factor] = bytes < MIB ? ['/s', 1] : ['MiB/s', bytes / MIB];
    for (const [at, kind] of ['put', 'read'].entries()) {
      const of = (target: number) => rounds.map((rates) => (rates[target]?.[at] ?? 0) * factor);
      rows.push(besideRounds(`chunks of ${name} ${kind}`, unit, of(0), of(1), '>= 0.7'));
    }
  }
  return [...rows, filling];
}

/** A drive of its own process, in memory. */
function startDrive(node: string): { stop(): void } {
  const worker = spawn(process.execPath, [WORKER, '--node', node, '--gb', '100'], { stdio: 'ignore' });
  return { stop: () => worker.kill('SIGKILL') };
}

/** A second drive comes, and gets a copy of everything that the first one has. */
async function whileHealing(node: Target): Promise<BenchRow> {
  const url = node.put.replace('/drive/put', '');
  const puts = (count: number) => rate(fresh(count, 64 * KIB), (chunk) => request(node.put, chunk));
  const health = async () => JSON.parse(String(await request(`${url}/drive/health`)));
  const until = async (isSo: () => Promise<boolean>) => {
    while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 100));
  };
  const drives = [startDrive(url)];
  try {
    await until(async () => (await health()).fleetDrives === 1);
    await puts(HEALED);
    const calm = [await puts(500), await puts(500), await puts(500)];
    drives.push(startDrive(url));
    await until(async () => (await health()).recovery.active);
    const busy = [await puts(500), await puts(500), await puts(500)];
    const { clean, total } = (await health()).chunks;
    if (clean === total) throw new Error('healed before the last put');
    return besideRounds('chunks of 64 KiB put while a drive is filled', '/s', busy, calm, '>= 0.5');
  } finally {
    for (const drive of drives) drive.stop();
  }
}

/** What the same work costs at least: read the body, hash it, write it safely; read it, hash it, send it. */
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
  // Healing starts soon, and the health document is never old.
  Object.assign(TIMING, { HEAL_MS: 1000, HEALTH_CACHE_MS: 0 });
  if (BARE_FOLDER) serveBare(Number(DD_PORT), BARE_FOLDER);
  else await import('../server-core/packages/deaddrop/src/console.ts').then(({ runConsole }) => runConsole());
}
