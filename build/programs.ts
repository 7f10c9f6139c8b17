/** The programs that are released: the package of each, the script that starts it, and how its updater finds releases. */
import { feedsOf } from '@tarvesk/network/releases';
import { NODE, UDP_RELAY } from '@tarvesk/updates/node';

export interface Program {
  /** The program's name. Its archive and the folder in that have the same name. */
  readonly name: string;
  readonly package: string;
  /** The script that a service starts, as a path inside the release. */
  readonly entry: string;
  /** The name in the release's package.json. */
  readonly bundle: string;
  readonly manifest: string;
  readonly product: string;
  /** The file with the program's version, as a path inside `server-core`. */
  readonly version: 'VERSION' | `packages/${string}/package.json`;
  /** Further files of a release by path, written as JSON. */
  readonly files?: Readonly<Record<string, object>>;
  /** The key of the archive among the manifest's `files`. */
  readonly file: 'server2' | 'console';
}

const SERVER_MANIFEST = 'manifest-server-headless.json';

/** Each `entry` lies three folders deep, which is how the updaters find the top folder of the release. */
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
