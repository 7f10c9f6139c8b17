/** A dead-drop node beside a bare server that writes the same files, both as programs of their own. */
import { Agent } from 'node:http';
import { join } from 'node:path';
import { randomBytes } from '@tarvesk/crypto/bytes';
import { msgIdOf, putRequest } from '@tarvesk/network';
import { PROGRAMS } from '../build/programs.ts';
import { layProgram, versionOf } from '../build/release/lay-program.ts';
import { freePort } from '../tests/ports.ts';
import {
  type Program,
  residentBytes,
  startBare,
  startProgram,
  temporaryFolder,
} from './homeserver/process.ts';
import { call } from './request.ts';
import { type BenchRow, beside, inTurn } from './row.ts';

const SENDERS = 32;
const ROUND_MS = 1000;
const ROUNDS = 3;
const WAITING = 10;
/** The most usual size of a packet. */
const PACKET_BYTES = 1084;
const IDLE_MS = 3000;

const agent = new Agent({ keepAlive: true, maxSockets: SENDERS });

function put(port: number, mailbox: string): Promise<string> {
  const blob = randomBytes(PACKET_BYTES);
  const request = putRequest({ msgId: msgIdOf(blob), mailbox, epoch: 1, expiry: 0, blob });
  return call({ ...request, port, agent }, blob);
}

async function rateOf(job: (sender: number) => Promise<unknown>): Promise<number> {
  const end = performance.now() + ROUND_MS;
  let done = 0;
  const work = async (sender: number) => {
    for (; performance.now() < end; done++) await job(sender);
  };
  await Promise.all(Array.from({ length: SENDERS }, (_, sender) => work(sender)));
  return (done / ROUND_MS) * 1000;
}

async function compare(
  name: string,
  [node, bare]: readonly [Program, Program],
  job: (port: number, sender: number) => Promise<unknown>,
): Promise<BenchRow> {
  const rates = await inTurn(ROUNDS, {
    node: () => rateOf((sender) => job(node.port, sender)),
    bare: () => rateOf((sender) => job(bare.port, sender)),
  });
  return beside(name, '/s', rates.node, rates.bare);
}

/** Starts the node as it is released: compiled, without modules of tests and build. */
async function startNode(folder: string): Promise<Program> {
  const program = PROGRAMS.find(({ package: name }) => name === 'deaddrop');
  if (!program) throw new Error('no such program');
  const release = join(folder, 'release');
  await layProgram(program, release, { version: versionOf(program), key: '' });
  const port = await freePort();
  return startProgram(join(release, program.entry), port, {
    DD_DATA: join(folder, 'data'),
    DD_PORT: String(port),
    DD_PUBLIC: `http://127.0.0.1:${port}`,
    DD_BOOT: '0',
    DD_AUTOUPDATE: '0',
  });
}

export async function run(): Promise<BenchRow[]> {
  const node = await startNode(temporaryFolder());
  const bare = await startBare(new URL('bare-packets.ts', import.meta.url), { FOLDER: temporaryFolder() });
  await new Promise((next) => setTimeout(next, IDLE_MS));
  const [value, floor] = [residentBytes(node) / 1e6, residentBytes(bare) / 1e6];
  const memory = beside('node: idle memory', 'MB', value, floor, 'under 70 MB');

  for (let i = 0; i < WAITING; i++) await put(node.port, 'read');
  const both = [node, bare] as const;
  return [
    memory,
    await compare('node: packets stored, safe on disk', both, (port, sender) => put(port, `box-${sender}`)),
    await compare(`node: mailboxes of ${WAITING} packets read`, both, (port) =>
      call({ port, method: 'POST', path: '/dd/poll', agent }, '{"mailbox":"read"}'),
    ),
  ];
}
