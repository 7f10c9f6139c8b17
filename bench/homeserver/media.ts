/** Large files up and down beside Node's own streams, and messages while files go up. */
import { type BenchRow, beside, inTurn } from '../row.ts';
import { pairUp, putLoad } from './load.ts';
import { addUsers, startBare, startHomeserver, temporaryFolder, withStore } from './process.ts';
import { carry, keepUploading } from './transfers.ts';

/**
 * Runs a homeserver and the bare file server side by side and moves a file of 256 MiB up and down
 * on both. Afterwards 200 senders post direct messages to the same homeserver, with and without
 * ten uploads beside them. Each download needs an earlier upload to the same server, since that is
 * where its file comes from.
 */
const MIB = 1024 * 1024;
const FILE = 256 * MIB;
const ROUNDS = 5;
const UPLOADS = 10;
const SENDERS = 200;
const MESSAGES = { seconds: 2, warmUpSeconds: 1, text: 'c'.repeat(700) };

export async function run(): Promise<BenchRow[]> {
  const [own, bare] = [temporaryFolder(), temporaryFolder()];
  const users = withStore(own, (store) => addUsers(store, SENDERS * 2));
  const token = users[0]?.token ?? '';
  // This is 200 GiB in bytes. The five measured uploads take 1.25 GiB of it, and the uploads
  // beside the messages add an amount that depends on their speed.
  const { port } = await startHomeserver(own, { TARVESK_STORAGE_MAX: String(200 * 1024 * MIB) });
  const floor = await startBare(new URL('bare-files.ts', import.meta.url), { FOLDER: bare });

  const file = { port, token, bytes: FILE };
  const plain = { port: floor.port, token, bytes: FILE, path: '/?file=floor' };
  let id = '';
  const rates = await inTurn(ROUNDS, {
    bareUp: async () => (await carry({ ...plain, kind: 'stream' })).rate,
    async up() {
      const { result, rate } = await carry({ ...file, kind: 'upload' });
      // `down` asks for the file of the latest upload, so an upload must have ended before it
      // runs.
      id = result;
      return rate;
    },
    bareDown: async () => (await carry({ ...plain, kind: 'download' })).rate,
    async down() {
      const path = `/_tarvesk/client/v1/media/raw?id=${id}`;
      return (await carry({ ...file, kind: 'download', path })).rate;
    },
  });

  const pairs = pairUp(users.slice(0, SENDERS), users.slice(SENDERS));
  const messages = async () => (await putLoad({ ...MESSAGES, port, pairs })).received / MESSAGES.seconds;
  const { calm, busy } = await inTurn(ROUNDS, {
    calm: messages,
    async busy() {
      // The uploads start before the load does, so its warm-up second also covers their beginning.
      const uploads = Array.from({ length: UPLOADS }, () => keepUploading(file));
      const rate = await messages();
      // Without this wait, uploads could run on into the next calm measurement and lower the rate
      // that `busy` is compared with.
      await Promise.all(uploads.map((upload) => upload.stop()));
      return rate;
    },
  });
  return [
    beside('a large file up', 'MiB/s', rates.up, rates.bareUp, '>= 0.8'),
    beside('a large file down', 'MiB/s', rates.down, rates.bareDown, '>= 0.8'),
    beside('direct messages while ten files go up', '/s', busy, calm, '>= 0.8'),
  ];
}
