/** The homeserver's configuration: environment first, then the settings file, then built-in defaults. */
export { checkSettings } from './check.ts';
export { USUAL_PORTS } from './keys.ts';

import { type ClusterConfig, clusterConfig } from './cluster.ts';
import { derivedConfig } from './derived.ts';
import { KEYS, type KeyedConfig } from './keys.ts';
import { NETWORK_DEFAULTS, type NetworkDefaults } from './network-defaults.ts';
import { type Env, readSettingsFile, type Sources } from './sources.ts';

/** Settings that only the program that builds the server can give. */
interface ConstructionConfig {
  /** False: the process runs no call relays. */
  startRelay?: boolean;
  /** True: other homeservers may have private and local addresses. */
  federationAllowPrivate?: boolean;
  /** False: there are no link previews. */
  linkPreview?: boolean;
  /** False: new groups never get the large-group flag. */
  largeGroups?: boolean;
}

export type { ClusterConfig, ClusterDnsConfig } from './cluster.ts';

export { blankList } from './sources.ts';

export type Config = KeyedConfig &
  ReturnType<typeof derivedConfig> &
  ConstructionConfig & { cluster: ClusterConfig };

/** Loads the configuration. This never fails: a settings file that can't be used is reported and counts as empty. */
export function loadConfig(env: Env = process.env, network: NetworkDefaults = NETWORK_DEFAULTS): Config {
  const { settings, path, problem } = readSettingsFile(env);
  if (problem) console.error('Не удалось прочитать конфиг', path, problem);
  const sources = { env, file: settings };
  return { ...keyedConfig(sources), ...derivedConfig(sources, network), cluster: clusterConfig(sources) };
}

function keyedConfig(sources: Sources): KeyedConfig {
  const values = Object.entries(KEYS).map(([key, rule]) => [key, rule(sources, key)]);
  return Object.fromEntries(values);
}

/** Why the settings file can't be used. For programs that must not start without it. */
export function settingsFileProblem(env: Env = process.env): string | null {
  const { path, problem } = readSettingsFile(env);
  return problem && `Не удалось прочитать конфиг ${path}: ${problem}`;
}
