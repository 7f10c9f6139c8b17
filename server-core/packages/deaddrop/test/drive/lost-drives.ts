/**
 * Real nodes and real workers, a third of the workers lost for good, then a node: is everything there, and healed?
 * `node lost-drives.ts [--nodes 5] [--drives 40] [--chunks 20000] [--bytes 16384] [--lost 13]`. Takes some minutes.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash, randomInt } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { inParallel } from '@tarvesk/basics';
import { freePorts } from '../../../../../tests/ports.ts';
import { ask, idOf, put } from './hub-node.ts';

/**
 * `parseArgs` yields only strings and booleans, so the numbers arrive as text and are converted
 * below.
 */
const { values } = parseArgs({
  options: {
    nodes: { type: 'string', default: '5' },
    drives: { type: 'string', default: '40' },
    chunks: { type: 'string', default: '20000' },
    bytes: { type: 'string', default: '16384' },
    lost: { type: 'string', default: '13' },
  },
});
const [NODES, DRIVES, CHUNKS, BYTES, LOST] = [
  values.nodes,
  values.drives,
  values.chunks,
  values.bytes,
  values.lost,
].map(Number) as [number, number, number, number, number];
/**
 * Used only by the final check: a chunk with fewer files than this on the remaining drives fails
 * the run.
 */
const COPIES = 3;
const AT_ONCE = 32;
/**
 * Allowed anew for each call of `untilHealed`, not for the run as a whole.
 */
const PATIENCE_MS = 10 * 60_000;

const fileOf = (path: string): string => new URL(path, import.meta.url).pathname;
/**
 * The content follows from the chunk number alone, so `check` can rebuild what was put without
 * keeping it. By default that is 20000 × 16384 bytes, about 328 MB for a single copy.
 */
const bytesOf = (chunk: number): Buffer =>
  createHash('shake256', { outputLength: BYTES }).update(String(chunk)).digest();

interface Program {
  readonly process: ChildProcess;
  readonly dir: string;
}
interface Node extends Program {
  readonly url: string;
}
interface Counts {
  total: number;
  clean: number;
  lost: number;
}

const folder = mkdtempSync(join(tmpdir(), 'drive-fleet-'));
/**
 * Every child started goes in here, nodes and workers alike, so that the `finally` at the end can
 * stop them all, even after an error halfway.
 */
const programs: Program[] = [];
const began = Date.now();
const tell = (text: string): void =>
  console.log(`${String(Math.round((Date.now() - began) / 1000)).padStart(4)} s  ${text}`);

/**
 * Runs a program with its own data folder, which it gets as `DD_DATA` and wherever an argument
 * says `DIR`. Output and errors go together to a log beside that folder. `DD_DATA` is spread last,
 * so neither the caller's nor the inherited environment can override it.
 */
function start(name: string, args: readonly string[], env: Record<string, string> = {}): Program {
  const dir = join(folder, name);
  const log = openSync(`${dir}.log`, 'a');
  const child = spawn(
    process.execPath,
    args.map((arg) => arg.replace('DIR', dir)),
    {
      env: { ...process.env, ...env, DD_DATA: dir },
      stdio: ['ignore', log, log],
    },
  );
  const program = { process: child, dir };
  programs.push(program);
  return program;
}

/**
 * Both fields are needed: a child ended by a signal, as `kill` does it, keeps `exitCode` at null
 * and only sets `signalCode`.
 */
const isLeft = ({ process: child }: Program): boolean => child.exitCode === null && child.signalCode === null;

/**
 * SIGKILL gives the program no chance to say goodbye or finish writing, as in a real loss. One
 * that has already ended is skipped, because its `exit` event will not come again and the wait
 * would never finish.
 */
async function kill(program: Program): Promise<void> {
  if (!isLeft(program)) return;
  const { process: child } = program;
  // Listens before the signal is sent, so the event cannot be missed.
  const ended = once(child, 'exit');
  child.kill('SIGKILL');
  await ended;
}

async function startNodes(): Promise<Node[]> {
  // All ports are chosen before the first node starts, since each node gets the full list of
  // addresses as its seeds.
  const ports = await freePorts(NODES);
  const urls = ports.map((port) => `http://127.0.0.1:${port}`);
  return ports.map((port, at) => ({
    url: urls[at] ?? '',
    ...start(`node${at}`, ['--import', fileOf('short-days.ts'), fileOf('../../src/node.ts')], {
      DD_PORT: String(port),
      DD_HOST: '127.0.0.1',
      DD_SEEDS: urls.join(','),
      DD_GOSSIP_MS: '3000',
      DD_BOOT: '0',
      DD_AUTOUPDATE: '0',
      DD_DRIVE: '1',
      DD_DRIVE_ECON_URL: 'off',
      DD_DRIVE_GRACE_MIN: '0.5',
    }),
  }));
}

/** The number of chunks and drives on all nodes together. A silent node counts as one without any. */
async function health(nodes: readonly Node[]): Promise<Counts & { drives: number; mostDrives: number }> {
  const sum = { total: 0, clean: 0, lost: 0, drives: Number.POSITIVE_INFINITY, mostDrives: 0 };
  for (const { url } of nodes) {
    // A failed request becomes an empty body, which counts as zero chunks and zero drives. That
    // pulls `drives` down to 0 and keeps the callers waiting.
    const { body } = await ask(url, 'health').catch(() => ({ body: {} }));
    const { total = 0, clean = 0, lost = 0 } = (body as { chunks?: Partial<Counts> }).chunks ?? {};
    sum.total += total;
    sum.clean += clean;
    sum.lost += lost;
    const { fleetDrives = 0 } = body as { fleetDrives?: number };
    // The lowest count tells whether every node knows of a drive yet, the highest whether any node
    // still counts one that is gone.
    sum.drives = Math.min(sum.drives, fleetDrives);
    sum.mostDrives = Math.max(sum.mostDrives, fleetDrives);
  }
  return sum;
}

/** How long reading a chunk takes: the median of fifty. */
async function readMs(nodes: readonly Node[]): Promise<number> {
  const times: number[] = [];
  for (let turn = 0; turn < 50; turn++) {
    const chunk = randomInt(CHUNKS);
    const id = idOf(bytesOf(chunk));
    const since = performance.now();
    const reply = await fetch(`${nodes[chunk % nodes.length]?.url}/drive/get/${id}`);
    await reply.arrayBuffer();
    times.push(performance.now() - since);
  }
  // Sorted by number, as the default order compares text. Index 25 of fifty is the upper of the
  // two middle values.
  return times.sort((a, b) => a - b)[25] ?? 0;
}

/**
 * Waits until all copies are there. A lost drive still counts for a minute at other nodes, so that is awaited as well.
 */
async function untilHealed(nodes: readonly Node[], present: number): Promise<void> {
  const deadline = Date.now() + PATIENCE_MS;
  for (let told = ''; ; ) {
    const { total, clean, lost, drives, mostDrives } = await health(nodes);
    const text = `${clean} of ${total} chunks whole, ${lost} lost, ${drives} drives`;
    // Reads are timed only when the counts have changed, so an unchanged state costs just the
    // health requests.
    if (text !== told) tell(`${text}; a read takes ${(await readMs(nodes)).toFixed(1)} ms`);
    told = text;
    // `clean === total` alone would also hold for 0 of 0, so the total must reach `CHUNKS` too.
    // After 13 of 40 drives are lost, `present` is 27, and no node may count more.
    if (total >= CHUNKS && clean === total && mostDrives <= present) return;
    if (Date.now() > deadline) throw new Error('not healed in time');
    await wait(5000);
  }
}

/** Reads every chunk through the nodes, and looks for its copies in the folders of the drives that are left. */
async function check(nodes: readonly Node[], drives: readonly Program[]): Promise<void> {
  let fewest = DRIVES;
  let spoilt = 0;
  let unread = 0;
  await inParallel([...Array(CHUNKS).keys()], AT_ONCE, async (chunk) => {
    const bytes = bytesOf(chunk);
    const id = idOf(bytes);
    const files = drives.map(({ dir }) => join(dir, `${id}.chunk`)).filter(existsSync);
    fewest = Math.min(fewest, files.length);
    spoilt += files.filter((file) => !readFileSync(file).equals(bytes)).length;
    // Starts at a different node from chunk to chunk and goes on to the next after a refusal or
    // wrong bytes. A chunk is missing only if no node returns it intact, but each wrong answer
    // counts as spoilt, even if a later node has it right.
    for (let turn = 0; turn < nodes.length; turn++) {
      const reply = await fetch(`${nodes[(chunk + turn) % nodes.length]?.url}/drive/get/${id}`);
      const body = Buffer.from(await reply.arrayBuffer());
      if (reply.ok && body.equals(bytes)) return;
      if (reply.ok) spoilt++;
    }
    unread++;
  });
  tell(`read ${CHUNKS} chunks: ${unread} missing, ${spoilt} spoilt, at least ${fewest} copies of each`);
  // Sets the code instead of exiting, so that the `finally` below still stops the programs.
  if (unread + spoilt > 0 || fewest < COPIES) process.exitCode = 1;
}

try {
  const nodes = await startNodes();
  const worker = fileOf('worker.ts');
  const answering = Date.now() + PATIENCE_MS;
  while ((await health(nodes)).drives === Number.POSITIVE_INFINITY && Date.now() < answering) await wait(200);
  const drives = Array.from({ length: DRIVES }, (_, at) => {
    const { url = '' } = nodes[at % NODES] ?? {};
    return start(`drive${at}`, [worker, '--node', url, '--dir', 'DIR', '--zone', `home${at % (2 * NODES)}`]);
  });
  // Goes on once even the node that knows the fewest drives knows them all.
  while ((await health(nodes)).drives < DRIVES) await wait(500);
  tell(`${NODES} nodes know ${DRIVES} drives`);

  const puts = Date.now();
  await inParallel([...Array(CHUNKS).keys()], AT_ONCE, async (chunk) => {
    const { body } = await put(
      nodes[chunk % NODES]?.url ?? '',
      bytesOf(chunk),
      `user${chunk % 50}:example.org`,
    );
    if (body.ok !== true) throw new Error(`not stored: ${JSON.stringify(body)}`);
  });
  tell(
    `${CHUNKS} chunks of ${BYTES} bytes put, ${Math.round(CHUNKS / ((Date.now() - puts) / 1000))} a second`,
  );
  // The copies must be complete before any drive is killed, or a chunk could vanish merely because
  // it was not spread yet.
  await untilHealed(nodes, DRIVES);

  // Every third drive, up to `LOST`: by default 0, 3, 6 up to 36, thirteen in all.
  const lost = drives.filter((_, at) => at % 3 === 0).slice(0, LOST);
  await Promise.all(lost.map(kill));
  tell(`${lost.length} drives lost`);
  await untilHealed(nodes, drives.filter(isLeft).length);

  const [gone, ...left] = nodes as [Node, ...Node[]];
  if (left.length > 0) {
    // The same remainder that connected the drives to node 0. By default these are 0, 5, 10 up to
    // 35, of which 0, 15 and 30 are already dead, so five more go and 22 remain.
    const ofGone = drives.filter((_, at) => at % NODES === 0);
    await Promise.all([gone, ...ofGone].map(kill));
    tell('one node lost, with the drives that were connected to it');
    await untilHealed(left, drives.filter(isLeft).length);
  }
  // With `--nodes 1` no node was killed, so the reads go through that one.
  await check(left.length > 0 ? left : nodes, drives.filter(isLeft));
} finally {
  // Waits for every program to end before the folder is removed, so none still writes into it. A
  // non-empty `KEEP` leaves the folder and prints its path.
  await Promise.all(programs.map(kill));
  if (process.env.KEEP) console.log(folder);
  else rmSync(folder, { recursive: true, force: true });
}
