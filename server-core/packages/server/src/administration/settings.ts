/**
 * The administrators' saved settings. They are read at the start, laid over the configuration, and saved after every
 * change.
 */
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
  /** The domains that the operator had listed at the last start. */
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
      // The next save would replace the damaged text, and a person can still read settings from it. So it is kept
      // apart.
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

  /** Changes the settings. When `edit` refuses the change, or the database does, all stay as they were. */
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
    /** The present settings. Each change is seen here at once. */
    adminCfg,
    change,
  };
}

export type AdminSettings = ReturnType<typeof loadAdminSettings>;

/** Lays the saved settings over the configuration, and logs which ones the operator has set differently. */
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
    // The token for the DNS provider must not go anywhere else, so only the operator can set the provider's address.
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
 * The domains that this server answers for.
 * While nobody has listed any, these are the domains of its accounts and rooms. With a list, a domain can move to a
 * homeserver of its own. If the operator has changed the configured list since the last start, the list that an
 * administrator has saved changes in the same way.
 */
export function servedDomains(
  { domain, domains = [] }: Pick<Config, 'domain' | 'domains'>,
  own: readonly string[],
  { adminCfg, change }: AdminSettings,
): string[] {
  const listedDomains = domains.length > 0 ? domains : [...new Set([domain, ...(adminCfg.domains ?? own)])];
  const { domains: saved = listedDomains, listedDomains: before = listedDomains } = adminCfg;
  const added = listedDomains.filter((name) => !before.includes(name));
  const kept = saved.filter((name) => listedDomains.includes(name) || !before.includes(name));
  const served = [...new Set([domain, ...kept, ...added])];
  change((draft) => Object.assign(draft, { listedDomains }, draft.domains && { domains: served }));
  return served;
}
