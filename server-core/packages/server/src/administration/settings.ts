/** The administrator's saved settings: read at start, laid over the configuration, saved after every change. */
import { isDeepStrictEqual } from 'node:util';
import { AppError, errorMessage } from '@tarvesk/basics';
import { isFields } from '@tarvesk/wire';
import { DEFAULT_UDP, newNodeToken, type UdpSettings } from '../calls/index.ts';
import type { TierSettings } from '../cold-tier/settings.ts';
import type { ClusterConfig, Config } from '../config/index.ts';
import { isValidRetention } from '../retention.ts';
import type { Store } from '../store/index.ts';

export interface AdminCfg {
  domains?: string[];
  /** By the operator, at the last start. */
  listedDomains?: string[];
  cluster?: Partial<ClusterConfig>;
  udp: UdpSettings;
  updateMirror?: string;
  tier: TierSettings;
  historyRetention?: string;
  storagePaths?: string[];
  storageMaxBytes?: number;
}

const KEY = 'admin:cfg';
const UNREADABLE_KEY = 'admin:cfg:unreadable';

export function loadAdminSettings(store: Pick<Store, '_meta'>, log: (line: string) => void) {
  const text = store._meta(KEY);
  let saved: Partial<AdminCfg> = {};
  if (text) {
    try {
      const parsed: unknown = JSON.parse(text);
      if (!isFields(parsed)) throw new Error('не объект');
      saved = parsed;
    } catch (error) {
      // The next save would replace the text, and with it every setting that a person could still read from it.
      store._meta(UNREADABLE_KEY, text);
      log(
        `⚠ настройки администратора не читаются (${errorMessage(error)}), копия сохранена в «${UNREADABLE_KEY}»`,
      );
    }
  }
  const adminCfg: AdminCfg = {
    ...saved,
    udp: { ...DEFAULT_UDP, ...saved.udp, nodeToken: saved.udp?.nodeToken || newNodeToken() },
    tier: { days: 0, minKb: 256, drives: [], ...saved.tier },
  };

  /** All or nothing: when `edit` refuses, or the database does, the settings stay as they were. */
  function change(edit: (draft: AdminCfg) => void): void {
    const draft = structuredClone(adminCfg);
    edit(draft);
    const changed = JSON.stringify(draft);
    try {
      if (changed !== store._meta(KEY)) store._meta(KEY, changed);
    } catch (cause) {
      throw new AppError(`Настройки не сохранены: ${errorMessage(cause)}`, { cause });
    }
    Object.assign(adminCfg, draft);
  }
  try {
    if (!saved.udp?.nodeToken) change(() => {});
  } catch (error) {
    log(`⚠ ${errorMessage(error)}`);
  }
  return {
    /** Live: whoever reads it sees each change at once. */
    adminCfg,
    change,
  };
}

export type AdminSettings = ReturnType<typeof loadAdminSettings>;

/** Lays the saved settings over the live configuration, and names those that the operator set otherwise. */
export function applyAdminSettings(
  cfg: Config,
  { historyRetention, storageMaxBytes, cluster }: Partial<AdminCfg>,
  log: (line: string) => void,
): void {
  const saved: Partial<Config> = {};
  if (historyRetention && isValidRetention(historyRetention)) saved.historyRetention = historyRetention;
  if (Number(storageMaxBytes) > 0) saved.storageMaxBytes = Number(storageMaxBytes);
  if (isFields(cluster)) {
    const { dns } = cluster;
    saved.cluster = { ...cfg.cluster, ...cluster };
    // Where the provider answers is set by the operator alone: the token must go nowhere else.
    if (dns) saved.cluster.dns = { ...cfg.cluster.dns, ...dns, api: cfg.cluster.dns.api };
  }
  const changed = Object.entries(saved).filter(
    ([key, value]) => !isDeepStrictEqual(value, cfg[key as keyof Config]),
  );
  Object.assign(cfg, saved);
  if (changed.length === 0) return;
  const names = changed.map(([key]) => key).join(', ');
  log(`действует то, что сохранил администратор, а не файл настроек: ${names}`);
}

/**
 * Those of its accounts and rooms while nobody lists any: one may have moved to a homeserver of its own, and only a list tells.
 * What the operator has changed in his list since the last start changes in the one that an administrator has saved.
 */
export function servedDomains(
  { domain, domains = [] }: Pick<Config, 'domain' | 'domains'>,
  own: readonly string[],
  { adminCfg, change }: AdminSettings,
): string[] {
  const listedDomains = domains.length > 0 ? domains : [domain, ...(adminCfg.domains ?? own)];
  const { domains: saved = listedDomains, listedDomains: before = listedDomains } = adminCfg;
  const added = listedDomains.filter((name) => !before.includes(name));
  const kept = saved.filter((name) => listedDomains.includes(name) || !before.includes(name));
  const served = [...new Set([domain, ...kept, ...added])];
  change((draft) => Object.assign(draft, { listedDomains }, draft.domains && { domains: served }));
  return served;
}
