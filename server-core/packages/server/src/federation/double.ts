/**
 * Whether another server stands at this one's address with the same keys: the one that was restored in its place, or the one
 * that this is a copy of. What either of them deletes on the drive, or takes from its mailboxes, is gone for both.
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
/** The address may have to be looked for first. */
const PATIENCE_MS = 20_000;
const FRESH_MS = 60_000;
/** Mail waits a week on the nodes. A server that took over from one that is off, and can't reach itself, must get it. */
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

  /** Asks for something that only this server's database holds. */
  const look = joined(async () => {
    const id = `self-${randomHex(12)}`;
    store.fedPendingPut(id, '', '');
    const answer = await ask(cfg.domain, `${FEDERATION}verify?id=${id}`, TIMEOUT_MS);
    askedAt = now();
    const { ok, proof } = fieldsOf(answer?.status === 200 ? answer.data : undefined);
    // Silence, or a web site, says nothing: the other one may only be restarting.
    if (typeof ok !== 'boolean') return;
    // A neighbour behind the same address, or whoever blocks the way to us, doesn't have our key.
    const isOther = !ok && isSignedText(edPubHex, String(proof), proofText(id));
    if (isOther && !isDouble) {
      log(
        `⚠ по адресу ${cfg.domain} отвечает другой сервер с той же базой: этот ничего не удаляет с Tarvesk-Drive, не кладёт туда копий и не берёт почту из тайников. Оставьте один из них`,
      );
    }
    [isDouble, provenAt] = [isOther, now()];
  });

  return {
    /** True while another server with this one's keys stands at its address; after `patienceMs` by what is known so far. */
    async isDouble(patienceMs = PATIENCE_MS): Promise<boolean> {
      // The nodes of a cluster answer for each other.
      if (cfg.cluster?.enabled) return false;
      if (Math.abs(now() - askedAt) >= FRESH_MS) await within(patienceMs, look());
      return isDouble && Math.abs(now() - provenAt) < BELIEVED_MS;
    },
    /** Shows a server that asks for itself at this address that its keys are here too. Nothing for other questions. */
    proofFor: (id: string): string | undefined =>
      QUESTION.test(id) ? signText(edPriv, proofText(id)) : undefined,
  };
}
