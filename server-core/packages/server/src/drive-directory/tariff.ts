/** The drive's tariff: the operator's settings, until the network's wallet service publishes its own. */
import { fieldsIn, type HttpClient } from '@tarvesk/platform';
import type { Fields } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';

export interface Tariff {
  freeQuotaGb: number;
  graceDays: number;
  mediaHoldDays: number;
  /** How many copies each chunk has. */
  rf: number;
  offlineSec: number;
  updatedAt: number;
}

const ANSWER_MS = 4000;
const ANSWER_BYTES = 64 * 1024;
const LEAST_PERIOD_MS = 60_000;

/** Fields for which a 0 from the wallet service means that there is no value. */
const POSITIVE = ['freeQuotaGb', 'rf', 'offlineSec', 'updatedAt'] as const;
const FROM_ZERO = ['graceDays', 'mediaHoldDays'] as const;

function changesIn(document: Fields): Partial<Tariff> {
  const changes: Partial<Tariff> = {};
  for (const name of POSITIVE) {
    const value = Number(document[name]);
    if (Number.isFinite(value) && value !== 0) changes[name] = value;
  }
  for (const name of FROM_ZERO) {
    const value = document[name] === undefined ? Number.NaN : Number(document[name]);
    if (Number.isFinite(value)) changes[name] = value;
  }
  return changes;
}

type TariffConfig = Pick<
  Config,
  'driveFreeQuotaGb' | 'driveGraceDays' | 'driveMediaHoldDays' | 'bankEconUrl' | 'bankEconMs'
>;

export function createTariff(cfg: TariffConfig, http: Pick<HttpClient, 'request'>) {
  const current: Tariff = {
    freeQuotaGb: cfg.driveFreeQuotaGb,
    graceDays: cfg.driveGraceDays,
    mediaHoldDays: cfg.driveMediaHoldDays,
    rf: 3,
    offlineSec: 60,
    updatedAt: 0,
  };
  const url = cfg.bankEconUrl;
  return {
    current,
    periodMs: Math.max(LEAST_PERIOD_MS, cfg.bankEconMs),
    /** Fetches the tariff from the wallet service. Never throws: without an answer the last tariff stays. */
    async refresh() {
      if (!url || url.toLowerCase() === 'off') return;
      try {
        // The operator has set this address, so it may be a private one.
        const request = { url, timeoutMs: ANSWER_MS, maxBytes: ANSWER_BYTES, allowPrivate: true };
        const document = fieldsIn(await http.request(request));
        // A document without a quota is no tariff, and is ignored.
        if (typeof document.freeQuotaGb === 'number') Object.assign(current, changesIn(document));
      } catch {
        // The next refresh asks again.
      }
    },
  };
}

export type TariffCache = ReturnType<typeof createTariff>;
