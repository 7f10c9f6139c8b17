/** The programs that run without a desktop and update themselves, and what differs between them when a release starts. */
import { homedir } from 'node:os';
import { join } from 'node:path';

/** Ends the old release. Not 0: many services start only that program again which has failed. */
export const RESTART_EXIT_CODE = 3;

/**
 * With so many starts a new release has to prove itself. The fourth brings the old one back, and the fifth runs that: after
 * five in 10 s systemd leaves a program off.
 */
export const STARTS = 3;

export interface Profile {
  /** What a service starts, seen from the release's folder. */
  readonly entry: string;
  /** Where its updater may keep its files; the first is the usual place. */
  readonly folders: (app: string) => readonly string[];
  /** The name of the counter of starts in `pending.json`. */
  readonly counter: 'attempts' | 'boots';
  /** How long it must have run to be kept. */
  readonly confirmMs: number;
  /** Set to "0", this variable leaves updates and their trial alone. */
  readonly off?: string;
  /** Whether the release before goes once the new one is kept. */
  readonly cleansUp: boolean;
  readonly tag: string;
  readonly texts: {
    failing(version: string, from: string): string;
    kept: string | ((version: string) => string);
  };
}

export const HOMESERVER: Profile = {
  entry: 'packages/server/src/main.js',
  folders: (app) => [join(app, '.updates')],
  counter: 'attempts',
  confirmMs: 60_000,
  cleansUp: true,
  tag: '[homeserver] [autoupdate] ',
  texts: {
    failing: (version) => `новая версия ${version} не поднимается (попыток: ${STARTS}) → ОТКАТ на предыдущую`,
    kept: 'обновление подтверждено (работает > 60с), предыдущая версия удалена',
  },
};

const nodeRules = {
  counter: 'boots',
  confirmMs: 120_000,
  cleansUp: false,
  tag: '[update] ',
  texts: {
    failing: (version, from) => `v${version} трижды не поднялась — откат на v${from}, перезапуск`,
    kept: (version) => `v${version} работает — обновление закреплено`,
  },
} as const satisfies Partial<Profile>;

/** The second place serves when the data lies on another disk: releases are exchanged by renaming. */
const nodeFolders = (app: string, data: string) => [join(data, '.update'), join(app, '.update')];
const nodeDataFolder = (): string => process.env.DD_DATA || join(homedir(), '.tarvesk-deaddrop');

export const NODE_START: Profile = {
  ...nodeRules,
  entry: 'packages/deaddrop/src/node.js',
  folders: (app) => nodeFolders(app, nodeDataFolder()),
  off: 'DD_AUTOUPDATE',
};

export const UDP_RELAY_START: Profile = {
  ...nodeRules,
  entry: 'packages/relay/bin/udp-vps.js',
  folders: (app) => nodeFolders(app, join(app, 'data')),
  off: 'URT_AUTOUPDATE',
};

export const PROFILES = [HOMESERVER, NODE_START, UDP_RELAY_START] as const;
