/** Large files up and down beside Node's own streams, and messages while files go up. */
import { freePort } from '../../tests/ports.ts';
import { type BenchRow, besideRounds } from '../row.ts';
import { pairUp, putLoad } from './load.ts';
import {
  addUsers,
  type Program,
  startHomeserver,
  startProgram,
  temporaryFolder,
  withStore,
} from './process.ts';
import { carry, keepUploading } from './transfers.ts';

const MIB = 1024 * 1024;
const FILE = 256 * MIB;
const ROUNDS = 5;
const UPLOADS = 10;
const SENDERS = 200;
const MESSAGES = { seconds: 2, warmUpSeconds: 1, text: 'c'.repeat(700) };
const BARE = new URL('bare-files.ts', import.meta.url).pathname;

export async function run(): Promise<BenchRow[]> {
  const [own, bare] = [temporaryFolder(), temporaryFolder()];
  const programs: Program[] = [];
  try {
    const users = withStore(own.folder, (store) => addUsers(store, SENDERS * 2));
    const token = users[0]?.token ?? '';
    const settings = { TARVESK_STORAGE_MAX: String(200 * 1024 * MIB) };
    const homeserver = await startHomeserver(own.folder, settings);
    programs.push(homeserver);
    const barePort = await freePort();
    programs.push(await startProgram(BARE, barePort, { PORT: String(barePort), FOLDER: bare.folder }));

    const file = { port: homeserver.port, token, bytes: FILE };
    const plain = { port: barePort, token, bytes: FILE, path: '/?file=floor' };
    const rates = {
      up: [] as number[],
      bareUp: [] as number[],
      down: [] as number[],
      bareDown: [] as number[],
    };
    for (let round = 0; round < ROUNDS; round++) {
      rates.bareUp.push((await carry({ ...plain, kind: 'stream' })).rate);
      const { result: id, rate } = await carry({ ...file, kind: 'upload' });
      rates.up.push(rate);
      rates.bareDown.push((await carry({ ...plain, kind: 'download' })).rate);
      const path = `/_tarvesk/client/v1/media/raw?id=${id}`;
      rates.down.push((await carry({ ...file, kind: 'download', path })).rate);
    }

    const pairs = pairUp(users.slice(0, SENDERS), users.slice(SENDERS));
    const messages = async () =>
      (await putLoad({ ...MESSAGES, port: homeserver.port, pairs })).received / MESSAGES.seconds;
    const [calm, busy] = [[] as number[], [] as number[]];
    for (let round = 0; round < ROUNDS; round++) {
      calm.push(await messages());
      const uploads = Array.from({ length: UPLOADS }, () => keepUploading(file));
      busy.push(await messages());
      await Promise.all(uploads.map((upload) => upload.stop()));
    }
    return [
      besideRounds('a large file up', 'MiB/s', rates.up, rates.bareUp, '>= 0.8'),
      besideRounds('a large file down', 'MiB/s', rates.down, rates.bareDown, '>= 0.8'),
      besideRounds('direct messages while ten files go up', '/s', busy, calm, '>= 0.8'),
    ];
  } finally {
    for (const program of programs) await program.stop();
    for (const { remove } of [own, bare]) remove();
  }
}
