/** What is known before anything is opened: the merged configuration, the ports and the folders. */
import { dirname, join } from 'node:path';
import { AppError } from '@tarvesk/basics';
import { type Config, loadConfig } from '../config/index.ts';
import { dbPathFor } from '../store/index.ts';

export interface Overrides extends Partial<Config> {
  /** One administrator, who is added to the configured ones. Ignored when `admins` is given too. */
  admin?: string;
  /** True in the headless homeserver only, which also runs the Bot API and updates itself. */
  __standalone?: boolean;
  now?: () => number;
  log?: (line: string) => void;
}

export function mergeConfig(overrides: Overrides): Config {
  const loaded = loadConfig();
  const { now: _now, log: _log, ...settings } = overrides;
  const cfg: Config = { ...loaded, ...settings };
  const dns = { ...loaded.cluster.dns, ...settings.cluster?.dns };
  cfg.cluster = { ...loaded.cluster, ...settings.cluster, dns };
  // People write domains in capitals too. The names of users and rooms, and signatures, have none.
  cfg.domain = cfg.domain.toLowerCase();
  cfg.domains = cfg.domains?.map((name) => name.toLowerCase());
  if (overrides.admin && !overrides.admins) {
    cfg.admins = [...new Set([...loaded.admins, String(overrides.admin)])];
  }
  return cfg;
}

export function portList(cfg: Config, overrides: Overrides): number[] {
  const configured = Array.isArray(cfg.ports) && cfg.ports.length > 0 ? cfg.ports : [cfg.port];
  const ports = Array.isArray(overrides.ports)
    ? overrides.ports
    : overrides.port != null
      ? [cfg.port]
      : configured;
  return [...new Set(ports)].filter((port) => Number.isInteger(port) && port > 0);
}

export const dataFolder = (cfg: Config): string => (cfg.storePath ? dirname(cfg.storePath) : './data');

/** The database's path, for an operator's command. Without the server's settings it would use another folder. */
export function databaseOf({ storePath }: Config): string {
  if (!storePath) throw new AppError('в настройках нет storePath: назовите их файл в TARVESK_CONFIG');
  return dbPathFor(storePath);
}

export function mediaFolders(cfg: Config, added: readonly string[]): string[] {
  const configured = cfg.storagePaths ?? [join(dataFolder(cfg), 'media')];
  return [...new Set([...configured, ...added])];
}
