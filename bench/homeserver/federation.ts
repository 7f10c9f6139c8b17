/** Direct messages from one homeserver to another, beside the rate at which a processor checks their signatures. */
import { utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Sign, ed25519Verify } from '@tarvesk/crypto/primitives';
import { freePort } from '../../tests/ports.ts';
import { type BenchRow, beside, median } from '../row.ts';
import { pairUp, putLoad } from './load.ts';
import { addUsers, type Program, startHomeserver, temporaryFolder, withStore } from './process.ts';

const SENDERS = 200;
const ROUNDS = 3;
const ROUND = { seconds: 2, warmUpSeconds: 1, text: 'c'.repeat(700) };
const DOMAINS = ['one.test', 'two.test'] as const;

/** Each message is signed by one process and checked by the other, so the slower of the two is the bound. */
function signatureRate(): number {
  const { privateKey, publicKey } = ed25519Pair();
  const text = utf8(`tarvesk-fed-v1|${'x'.repeat(150)}`);
  const signature = ed25519Sign(privateKey, text);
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
  const folders = [temporaryFolder(), temporaryFolder()] as const;
  const programs: Program[] = [];
  try {
    const ports = [await freePort(), await freePort()] as const;
    const resolver = JSON.stringify(
      Object.fromEntries(DOMAINS.map((domain, index) => [domain, `http://127.0.0.1:${ports[index]}`])),
    );
    const users = DOMAINS.map((domain, index) =>
      withStore(folders[index === 0 ? 0 : 1].folder, (store) => addUsers(store, SENDERS, domain)),
    );
    for (const index of [0, 1] as const) {
      const env = { TARVESK_DOMAIN: DOMAINS[index], TARVESK_RESOLVER: resolver };
      programs.push(await startHomeserver(folders[index].folder, env, ports[index]));
    }
    const pairs = pairUp(users[0] ?? [], users[1] ?? []);
    const rates: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const { received } = await putLoad({ ...ROUND, port: ports[0], recipientPort: ports[1], pairs });
      rates.push(received / ROUND.seconds);
    }
    return [beside('messages between two homeservers', '/s', median(rates), signatureRate())];
  } finally {
    for (const program of programs) await program.stop();
    for (const { remove } of folders) remove();
  }
}
