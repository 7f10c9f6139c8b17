/** Direct messages from one homeserver to another, beside the rate at which a processor checks their signatures. */
import { utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';
import { freePort } from '../../tests/ports.ts';
import { type BenchRow, beside, inTurn } from '../row.ts';
import { pairUp, putLoad } from './load.ts';
import { addUsers, startHomeserver, temporaryFolder, type User, withStore } from './process.ts';

/**
 * Starts two homeservers as processes, each with its own domain, port and store, and lets 200
 * users of the first post to 200 users of the second. Both ports are chosen before either server
 * starts, because each server gets the whole map from domain to address in its environment. The
 * rates of three rounds then stand beside a signature rate that is measured in this process.
 */
const SENDERS = 200;
const ROUNDS = 3;
const ROUND = { seconds: 2, warmUpSeconds: 1, text: 'c'.repeat(700) };
const DOMAINS = ['one.test', 'two.test'];

/** Signatures a second. One homeserver signs each message and the other checks it, so the slower of the two counts. */
function signatureRate(): number {
  const { privateKey, publicKey } = ed25519Pair();
  const text = utf8(`tarvesk-fed-v1|${'x'.repeat(150)}`);
  const signature = ed25519Sign(privateKey, text);
  // Repeats the work for about 300 ms and divides the count by 0.3, so 3,000 runs give 10,000 a
  // second.
  const perSecond = (work: () => void): number => {
    let count = 0;
    for (const end = performance.now() + 300; performance.now() < end; count++) work();
    return count / 0.3;
  };
  return Math.min(
    perSecond(() => ed25519Sign(privateKey, text)),
    perSecond(() => ed25519Verify(publicKey, text, signature)),
  );
}

export async function run(): Promise<BenchRow[]> {
  const servers = await Promise.all(
    DOMAINS.map(async (domain) => ({ domain, port: await freePort(), folder: temporaryFolder() })),
  );
  const addresses = servers.map(({ domain, port }) => [domain, `http://127.0.0.1:${port}`]);
  const TARVESK_RESOLVER = JSON.stringify(Object.fromEntries(addresses));
  const users: User[][] = [];
  for (const { domain, port, folder } of servers) {
    // `withStore` closes the database again before the server is started on the same file.
    users.push(withStore(folder, (store) => addUsers(store, SENDERS, domain)));
    await startHomeserver(folder, { TARVESK_DOMAIN: domain, TARVESK_RESOLVER }, port);
  }
  const pairs = pairUp(users[0] ?? [], users[1] ?? []);
  const [port = 0, recipientPort = 0] = servers.map((server) => server.port);
  const { rates } = await inTurn(ROUNDS, {
    // Counts arrivals at the second server, without the warm-up: 4,000 received in 2 seconds give
    // 2,000 a second.
    rates: async () => (await putLoad({ ...ROUND, port, recipientPort, pairs })).received / ROUND.seconds,
  });
  return [beside('messages between two homeservers', '/s', rates, signatureRate())];
}
