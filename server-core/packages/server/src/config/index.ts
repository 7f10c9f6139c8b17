/** The homeserver's configuration: environment first, then the settings file, then built-in defaults. */
export { USUAL_PORTS } from './keys.ts';

import { existsSync } from 'node:fs';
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
  return configFrom({ env, file: settings }, network);
}

const configFrom = (sources: Sources, network: NetworkDefaults): Config => ({
  ...keyedConfig(sources),
  ...derivedConfig(sources, network),
  cluster: clusterConfig(sources),
});

function keyedConfig(sources: Sources): KeyedConfig {
  const values = Object.entries(KEYS).map(([key, rule]) => [key, rule(sources, key)]);
  return Object.fromEntries(values);
}

/** Why the settings file can't be used. For programs that must not start without it. */
export function settingsFileProblem(env: Env = process.env): string | null {
  const { path, problem } = readSettingsFile(env);
  return problem && `Не удалось прочитать конфиг ${path}: ${problem}`;
}

/** What the operator may have misspelt: the path of the settings file, or a key in it. */
export function misspeltSettings(env: Env): string[] {
  const { settings, path } = readSettingsFile(env);
  if (path && !existsSync(path)) return [`файла настроек ${path} нет`];
  const known = new Set<unknown>();
  const noting = new Proxy({}, { get: (_, key) => void known.add(key) });
  configFrom({ env: {}, file: noting }, NETWORK_DEFAULTS);
  return Object.keys(settings)
    .filter((key) => !known.has(key) && !key.startsWith('_'))
    .map((key) => `настройка «${key}» неизвестна и не действует`);
}
