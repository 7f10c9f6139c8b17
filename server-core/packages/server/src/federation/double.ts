/**
 * Notices when another server runs with the same keys at this server's address: one of the two was restored from a
 * backup of the other. Files that one deletes on the drive, and mail that it takes from the nodes, would be gone for
 * both.
 */
import { joined, within } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { isSignedText, signText } from '@tarvesk/network';
import { FEDERATION, fieldsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { ServerIdentity } from '../identity.ts';
import type { FederationStore } from '../store/index.ts';
import type { FederationGet } from './ask-home.ts';

const TIMEOUT_MS = 8000;
/** The question may take so long, since the server may first have to find out where its own address leads. */
const PATIENCE_MS = 20_000;
const FRESH_MS = 60_000;
/**
 * After a day without a proof the other server counts as off. Then this one takes the mail, which waits on the nodes
 * for a week.
 */
const BELIEVED_MS = 24 * 3_600_000;

const QUESTION = /^self-[0-9a-f]{24}$/;
const proofText = (id: string): string => `tarvesk/same-server/v1|${id}`;

interface DoubleNeeds {
  cfg: Pick<Config, 'cluster' | 'domain'>;
  identity: Pick<ServerIdentity, 'edPriv' | 'edPubHex'>;
  store: Pick<FederationStore, 'fedPendingPut'>;
  ask: FederationGet;
  now: () => number;
  log: (line: string) => void;
}

export function createDoubleCheck({
  cfg,
  identity: { edPriv, edPubHex },
  store,
  ask,
  now,
  log,
}: DoubleNeeds) {
  let [isDouble, provenAt, askedAt] = [false, 0, Number.NEGATIVE_INFINITY];

  /** Asks the server at the own address for a note that only this server's database holds. */
  const look = joined(async () => {
    const id = `self-${randomHex(12)}`;
    store.fedPendingPut(id, '', '');
    const answer = await ask(cfg.domain, `${FEDERATION}verify?id=${id}`, TIMEOUT_MS);
    askedAt = now();
    const { ok, proof } = fieldsOf(answer?.status === 200 ? answer.data : undefined);
    // Without a clear answer nothing changes: the other server may only be restarting.
    if (typeof ok !== 'boolean') return;
    // Something else may answer at the address, such as a neighbour behind the same router. It doesn't have this
    // server's key.
    const isOther = !ok && isSignedText(edPubHex, String(proof), proofText(id));
    if (isOther && !isDouble) {
      log(
        `⚠ по адресу ${cfg.domain} отвечает другой сервер с той же базой: этот ничего не удаляет с Tarvesk-Drive, не кладёт туда копий и не берёт почту из тайников. Оставьте один из них`,
      );
    }
    [isDouble, provenAt] = [isOther, now()];
  });

  return {
    /**
     * True while another server with the same keys stands at this one's address. After `patienceMs` the last answer
     * counts.
     */
    async isDouble(patienceMs = PATIENCE_MS): Promise<boolean> {
      // The nodes of a cluster share an address, and answer for each other.
      if (cfg.cluster?.enabled) return false;
      if (Math.abs(now() - askedAt) >= FRESH_MS) await within(patienceMs, look());
      return isDouble && Math.abs(now() - provenAt) < BELIEVED_MS;
    },
    /**
     * Proves to a server that asks for itself at this address that its keys are here too. Undefined for other
     * questions.
     */
    proofFor: (id: string): string | undefined =>
      QUESTION.test(id) ? signText(edPriv, proofText(id)) : undefined,
  };
}
