/** The memory of many open, idle client connections, beside bare WebSockets. */
import { type BenchRow, beside, median } from '../row.ts';
import { openSockets } from './open-sockets.ts';
import {
  addUsers,
  type Program,
  residentBytes,
  startBare,
  startHomeserver,
  temporaryFolder,
  withStore,
} from './process.ts';

const SOCKETS = 10_000;
/** Makes the process collect garbage often. What connecting leaves behind would hide the memory of the sockets. */
const SMALL_NURSERY = { NODE_OPTIONS: '--max-semi-space-size=1' };

/** Resident bytes for each socket, once the connections have settled. */
async function bytesEach(program: Program, paths: readonly string[]): Promise<number> {
  const first = await openSockets(program.port, paths.slice(0, 500));
  const before = residentBytes(program);
  const rest = await openSockets(program.port, paths.slice(500));
  const settled: number[] = [];
  for (let look = 0; look < 5; look++) {
    await new Promise((next) => setTimeout(next, 200));
    settled.push(residentBytes(program));
  }
  first.close();
  rest.close();
  return (median(settled) - before) / (paths.length - 500);
}

export async function run(): Promise<BenchRow[]> {
  const folder = temporaryFolder();
  const users = withStore(folder, (store) => addUsers(store, SOCKETS));
  const homeserver = await startHomeserver(folder, SMALL_NURSERY);
  const bare = await startBare(new URL('bare-sockets.ts', import.meta.url), SMALL_NURSERY);
  const paths = users.map(({ token }) => `/_tarvesk/ws?token=${token}&device=idle&ack=1&since=0`);
  const floor = await bytesEach(bare, paths);
  const value = await bytesEach(homeserver, paths);
  return [beside('memory of an idle client socket', 'bytes', value, floor, '<= 1.5')];
}
