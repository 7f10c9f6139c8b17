/** What the operator's settings say about dead-drop nodes. */
import { join } from 'node:path';
import { withoutSlash } from '@tarvesk/basics';
import { Bootstrap, channelsFromConfig } from '@tarvesk/network';
import { fileCache, type HttpClient, jsonFetcher } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import { NETWORK_DEFAULTS } from '../config/network-defaults.ts';

/** The first nodes; empty when the operator has switched them off. */
export function seedsOf(
  { deaddropNodes }: Pick<Config, 'deaddropNodes'>,
  env: Readonly<Record<string, string | undefined>> = process.env,
  defaults = NETWORK_DEFAULTS.deaddropSeeds,
): string[] {
  const text = String(deaddropNodes);
  if (text.trim().toLowerCase() === 'off' || env.DD_BOOT === '0') return [];
  const named = text ? text.split(',') : defaults;
  return named.map(withoutSlash).filter(Boolean);
}

interface BootstrapNeeds {
  cfg: Pick<Config, 'deaddropBootstrap'>;
  http: Pick<HttpClient, 'request'>;
  /** Where the last signed list is kept. */
  folder: string;
  log: (line: string) => void;
}

/** The maintainer's signed list of first nodes, where the settings name its key. */
export function bootstrapOf({ cfg, http, folder, log }: BootstrapNeeds): Bootstrap | null {
  const settings = cfg.deaddropBootstrap;
  if (!settings?.maintainerPub) return null;
  const channels = channelsFromConfig(settings, jsonFetcher(http));
  return new Bootstrap({
    maintainerPubHex: settings.maintainerPub,
    channels,
    cache: fileCache(join(folder, 'deaddrop-bootstrap.json')),
    log,
  });
}
