/**
 * The administrators' saved settings. At the start they replace values of the configuration, and each change is saved
 * at once.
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
      // Damaged settings are kept apart. The next save would replace them, and a person can still read something from
      // them.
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

  /** Changes and saves the settings. If `edit` or the database refuses the change, all of them stay as they were. */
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
    /** The present settings. This object shows each change at once. */
    adminCfg,
    change,
  };
}

export type AdminSettings = ReturnType<typeof loadAdminSettings>;

/** Replaces values of the configuration by the saved settings, and logs which ones differ. */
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
    // Only the operator can set the address of the DNS provider, in the configuration. The provider's token is sent
    // there, and must not go anywhere else.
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
 * The domains that this server answers for. While nobody has listed any, these are the domains of its accounts and
 * rooms. An administrator may have saved a list. What the operator has added to the configured list since the last
 * start, or taken out of it, is then added to the saved list or taken out as well.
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
