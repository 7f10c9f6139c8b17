/**
 * Whether another server stands at this one's address with the same keys: the one that was restored in its place, or the one
 * that this is a copy of. What either of them deletes on the drive, or takes from its mailboxes, is gone for both.
 */
import { joined } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { FEDERATION, fieldsOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { FederationStore } from '../store/index.ts';
import type { Federation } from './types.ts';

const TIMEOUT_MS = 8000;
const FRESH_MS = 60_000;

interface DoubleNeeds {
  cfg: Pick<Config, 'cluster' | 'domain'>;
  store: Pick<FederationStore, 'fedPendingPut'>;
  ask: Federation['federationGet'];
  now: () => number;
  log: (line: string) => void;
}

export function createDoubleCheck({ cfg, store, ask, now, log }: DoubleNeeds): () => Promise<boolean> {
  let [isDouble, askedAt] = [false, Number.NEGATIVE_INFINITY];

  /** Asks for something that only this server's database holds. */
  const look = joined(async () => {
    const id = `self-${randomHex(12)}`;
    store.fedPendingPut(id, '', '');
    const answer = await ask(cfg.domain, `${FEDERATION}verify?id=${id}`, TIMEOUT_MS);
    askedAt = now();
    const ok = answer?.status === 200 ? fieldsOf(answer.data).ok : undefined;
    // Silence, or a web site, says nothing: the other one may only be restarting.
    if (typeof ok !== 'boolean') return;
    if (!ok && !isDouble) {
      log(
        `⚠ по адресу ${cfg.domain} отвечает другой сервер с той же базой: этот ничего не удаляет с Tarvesk-Drive, не кладёт туда копий и не берёт почту из тайников. Оставьте один из них`,
      );
    }
    isDouble = !ok;
  });

  return async () => {
    // The nodes of a cluster answer for each other.
    if (cfg.cluster?.enabled) return false;
    if (Math.abs(now() - askedAt) >= FRESH_MS) await look();
    return isDouble;
  };
}
