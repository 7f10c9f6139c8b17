/** The processor time of relays and the delay of a voice through them, beside forwarders that check nothing. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { ensureOwnCert } from '@tarvesk/platform/tls-cert';
import { freePort } from '../../tests/ports.ts';
import { type Program, residentBytes, running, temporaryFolder } from '../homeserver/process.ts';
import { type BenchRow, beside, percentile } from '../row.ts';
import { PSK, type Road } from './legs.ts';
import { talk } from './load.ts';

const SECONDS = 5;
const IDLE_CALLS = 1000;

const RELAYS = '../../server-core/packages/relay/src';
const ROADS: readonly {
  name: string;
  calls: number;
  ours: [Road, string];
  floor: [Road, string];
}[] = [
  { name: 'UDP relay', calls: 200, ours: ['udp', `${RELAYS}/udp-relay.ts`], floor: ['udp', 'bare-udp.ts'] },
  {
    name: 'stealth relay',
    calls: 100,
    ours: ['stealth', `${RELAYS}/relay.ts`],
    floor: ['tls', 'bare-tls.ts'],
  },
];

/** Starts a program, which is ready once it has printed a line. */
async function start(script: string, folder: string): Promise<Program> {
  const port = await freePort();
  const env = {
    PORT: String(port),
    TARVESK_UDP_RELAY_PORT: String(port),
    TARVESK_RELAY_PORT: String(port),
    TARVESK_RELAY_PSK: PSK,
    TARVESK_TLS_DIR: folder,
  };
  const path = new URL(script, import.meta.url).pathname;
  const child = spawn(process.execPath, [path], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  await Promise.race([
    once(child.stdout, 'data'),
    once(child, 'exit').then(() => Promise.reject(new Error(`${script} ended`))),
  ]);
  return running(child, port);
}

async function measure([road, script]: [Road, string], calls: number, folder: string) {
  const program = await start(script, folder);
  await talk(program, { road, calls, seconds: 1 });
  const { sent, delays, cpu } = await talk(program, { road, calls, seconds: SECONDS });
  const empty = residentBytes(program);
  let full = empty;
  await talk(program, { road, calls: IDLE_CALLS, seconds: 0 }, async () => {
    full = residentBytes(program);
  });
  await program.stop();
  return {
    perCpuSecond: delays.length / cpu,
    cores: cpu / SECONDS,
    late: percentile(delays, 0.99),
    arrived: (10_000 * delays.length) / sent,
    bytesPerCall: (full - empty) / IDLE_CALLS,
  };
}

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  ensureOwnCert(folder);
  const rows: BenchRow[] = [];
  for (const { name, calls, ours, floor } of ROADS) {
    const [is, least] = [await measure(ours, calls, folder), await measure(floor, calls, folder)];
    const row = (what: string, unit: string, of: keyof typeof is, aim?: string): BenchRow =>
      beside(`${name}, ${what}`, unit, is[of], least[of], aim);
    rows.push(
      row('frames for each second of a core', '/s', 'perCpuSecond', '>= 0.8'),
      row(`${calls} calls`, 'cores', 'cores', 'value <= 1'),
      row(`${calls} calls, p99 delay`, 'ms', 'late', 'value <= 20'),
      row(`${calls} calls, frames that arrived`, 'of 10,000', 'arrived', 'value >= 9990'),
      row('memory of a silent call', 'bytes', 'bytesPerCall'),
    );
  }
  return rows;
}
