/** Reads the operator's settings for dead-drop nodes. */
import { join } from 'node:path';
import { withoutSlash } from '@tarvesk/basics';
import { Bootstrap, channelsFromConfig } from '@tarvesk/network';
import { fileCache, type HttpClient, jsonFetcher } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import { NETWORK_DEFAULTS } from '../config/network-defaults.ts';

/** The addresses of the first nodes; none when the operator has switched them off. */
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
  /** The folder in which the last signed list is kept. */
  folder: string;
  log: (line: string) => void;
}

/** Finds the maintainer's signed list of first nodes. Null when the settings don't name the maintainer's key. */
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
