/**
 * Whether another server stands at this one's address with the same keys: the one that was restored in its place, or the one
 * that this is a copy of. What either of them deletes on the drive is gone for both.
 */
import { randomHex } from '@tarvesk/crypto/bytes';
import { FEDERATION, fieldsOf } from '@tarvesk/wire';
import type { Services } from '../services.ts';

const TIMEOUT_MS = 8000;

type DoubleNeeds = Pick<Services, 'cfg' | 'store' | 'federation' | 'log'> & { domain: string };

export function createDoubleCheck({ cfg, store, federation, domain, log }: DoubleNeeds) {
  let isSaid = false;

  /** Asks for something that only this server's database holds. Silence, or a web site, says nothing. */
  return async (): Promise<boolean> => {
    // Its nodes answer for each other.
    if (cfg.cluster?.enabled) return false;
    const id = `self-${randomHex(12)}`;
    store.fedPendingPut(id, '', '');
    const answer = await federation.federationGet(domain, `${FEDERATION}verify?id=${id}`, TIMEOUT_MS);
    const isDouble = answer?.status === 200 && fieldsOf(answer.data).ok === false;
    if (isDouble && !isSaid) {
      log(
        `⚠ по адресу ${domain} отвечает другой сервер с той же базой: этот ничего не удаляет с Tarvesk-Drive и не кладёт туда копий. Оставьте один из них`,
      );
    }
    isSaid = isDouble;
    return isDouble;
  };
}
