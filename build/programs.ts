/** What is released: each program with its package, the script that starts it, and how its updater finds its releases. */
import { feedsOf } from '@tarvesk/network/releases';
import { NODE, UDP_RELAY } from '@tarvesk/updates/node';

export interface Program {
  /** Also the name of the archive and of its one folder. */
  readonly name: string;
  readonly package: string;
  /** What a service starts, in the form that it has in a release. */
  readonly entry: string;
  /** The name in the release's package.json. */
  readonly bundle: string;
  readonly manifest: string;
  readonly product: string;
  /** Where its version stands, seen from `server-core`. */
  readonly version: 'VERSION' | `packages/${string}/package.json`;
  /** What a release has besides its code, written as JSON. */
  readonly files?: Readonly<Record<string, object>>;
  /** The key of the archive in the manifest's `files`. */
  readonly file: 'server2' | 'console';
}

const SERVER_MANIFEST = 'manifest-server-headless.json';

/** An entry lies three folders deep: the updaters find the release by that. */
export const PROGRAMS: readonly Program[] = [
  {
    name: 'tarvesk-server',
    package: 'server',
    entry: 'packages/server/src/main.js',
    bundle: 'tarvesk-server',
    manifest: SERVER_MANIFEST,
    product: 'server-headless',
    version: 'VERSION',
    file: 'server2',
    files: {
      'packages/server/config.defaults.json': {
        _comment: 'Updates add to the settings file whatever it lacks of these.',
        autoupdate: true,
        updateFeeds: feedsOf(SERVER_MANIFEST),
        updateRestartWaitMaxMin: 360,
      },
    },
  },
  {
    name: 'tarvesk-node',
    package: 'deaddrop',
    ...NODE,
    version: 'packages/deaddrop/package.json',
    file: 'console',
  },
  {
    name: 'tarvesk-udp-relay',
    package: 'relay',
    ...UDP_RELAY,
    version: 'packages/relay/package.json',
    file: 'console',
  },
];
