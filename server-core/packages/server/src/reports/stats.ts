/**
 * Reports how many messages this server delivers, for the network's public statistics. The signed report holds
 * numbers only, no names of users.
 */
import { randomInt } from 'node:crypto';
import { isIPv4 } from 'node:net';
import { LONGEST_TIMER_MS } from '@tarvesk/basics';
import type { HttpClient } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import { publicKeys, type ServerIdentity, signStatsReport } from '../identity.ts';
import type { Services } from '../services.ts';
import { postReport } from './post.ts';

const FIRST_MS = 60_000;
const FIRST_SPREAD_MS = 30_000;
/** Domains that stand for no server of the public network. */
const TRIAL_NAME = /(^|\.)(?:invalid|test|example|localhost|local)$/i;

export interface StatsNeeds
  extends Pick<Services, 'cfg' | 'store' | 'delivered' | 'version' | 'now' | 'isEnding' | 'log'> {
  readonly identity: ServerIdentity;
  readonly http: Pick<HttpClient, 'request'>;
}

export const reportsStats = ({ statsUrl, storePath, domain }: Config): boolean =>
  Boolean(statsUrl && storePath) &&
  statsUrl.toLowerCase() !== 'off' &&
  !TRIAL_NAME.test(domain) &&
  !isIPv4(domain);

export function createStatsReport({ cfg, store, delivered, version, identity, http, now }: StatsNeeds) {
  /** Sends one report. Never fails. A lost report isn't repeated, since the next one has the same totals and more. */
  return async function reportStats(): Promise<void> {
    try {
      delivered.persistDelivered();
      const report = {
        serverId: publicKeys(identity).ed,
        domain: cfg.domain,
        delivered: delivered.total(),
        users: store.countAccounts(),
        version,
        ts: Math.floor(now() / 1000),
      };
      // The receiver checks the signature over the same values in the same order.
      const sig = signStatsReport(identity, Object.values(report).join('|'));
      await postReport(http, cfg.statsUrl, { ...report, sig });
    } catch {
      // A failure is not logged. The log would be full of it, and hide what matters.
    }
  };
}

/** Sends reports until the server ends. Each one sets the timer for the next. */
export function startStats(needs: StatsNeeds): void {
  const { cfg, isEnding, log } = needs;
  const report = createStatsReport(needs);
  const pause = (ms: number) => Math.min(Math.max(1, Math.trunc(ms)), LONGEST_TIMER_MS);
  const least = pause(cfg.statsMinMs);
  const most = Math.max(least, pause(cfg.statsMaxMs));
  function arm(ms: number): void {
    const next = () => {
      if (!isEnding()) void report().finally(() => arm(randomInt(least, most + 1)));
    };
    setTimeout(next, ms).unref();
  }
  arm(FIRST_MS + randomInt(FIRST_SPREAD_MS));
  log(`✅ отчёт счётчиков доставки (подписанный) → ${cfg.statsUrl}`);
}
