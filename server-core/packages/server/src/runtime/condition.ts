/** What an operator has to know before users tell him: a disk that takes nothing more, a certificate that ends soon. */
import { X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { DAY_MS, errorMessage } from '@tarvesk/basics';
import { healthRoutes } from '../http/documents/health.ts';
import type { Store } from '../store/index.ts';
import type { Area, Home } from './home.ts';

const LEAST_FREE_BYTES = 100 * 1024 * 1024;
const RENEW_DAYS = 14;

interface ConditionNeeds {
  /** The folder that holds the data. */
  readonly folder: string;
  readonly store: Pick<Store, '_meta' | 'path'>;
  readonly tlsCert: string | undefined;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

/** Null where there is none, or none that can be read: the start has told that. */
function certificateIn(file: string | undefined): X509Certificate | null {
  try {
    return file ? new X509Certificate(readFileSync(file)) : null;
  } catch {
    return null;
  }
}

export function createCondition({ folder, store, tlsCert, now, log }: ConditionNeeds) {
  let problem: string | null = null;
  // The ports go on with the one that was there at the start, whatever lies in the file since.
  const served = certificateIn(tlsCert);

  async function storageProblem(): Promise<string | null> {
    if (!store.path) return null;
    try {
      store._meta('checked-at', String(now()));
    } catch (error) {
      return `база данных не записывается: ${errorMessage(error)}`;
    }
    const { bavail, bsize } = await statfs(folder);
    const free = bavail * bsize;
    return free < LEAST_FREE_BYTES ? `на диске осталось ${Math.floor(free / 2 ** 20)} МБ` : null;
  }

  function checkCertificate(): void {
    if (!served) return;
    const days = Math.floor((Date.parse(served.validTo) - now()) / DAY_MS);
    if (days >= RENEW_DAYS) return;
    const state = days < 0 ? 'истёк' : `истекает через ${days} дн.`;
    log(`⚠ сертификат TLS ${state}; новый действует после перезапуска сервера`);
  }

  return {
    /** Why the server can't do its work at the moment; null when it can. */
    problem: (): string | null => problem,
    async check() {
      const found = await storageProblem();
      if (found !== null && problem === null) log(`⚠ ${found}`);
      if (found === null && problem !== null) log('хранилище снова работает');
      problem = found;
      checkCertificate();
    },
  };
}

export type Condition = ReturnType<typeof createCondition>;

/** Monitors and cluster peers hear of it as well. */
export function conditionArea(home: Home): Area {
  const { condition } = home;
  return {
    routes: healthRoutes(home, condition, home.selfUpdate, home.backups),
    jobs: [{ name: 'состояние', everyMs: 60_000, run: condition.check, firstAfterMs: 0 }],
  };
}
