/** The two nodes that update themselves: what differs between them. */
import { UPDATE_PUBKEYS } from '@tarvesk/network/releases';
import { namedFeeds } from '../choose-release.ts';
import { NODE_START, type Profile, UDP_RELAY_START } from '../profiles.ts';

export interface NodeProfile extends Profile {
  readonly product: string;
  readonly manifest: string;
  /** The name in the release's package.json. */
  readonly bundle: string;
  /** The beginning of the node's variables `…_UPDATE_FEED`, `…_UPDATE_PUBKEY` and `…_UPDATE_NOW`. */
  readonly env: 'DD' | 'URT';
  readonly probe: string;
  readonly folderWord: string;
  /** The log line at the start when updates can't be installed. */
  readonly readOnly: string;
}

export const NODE: NodeProfile = {
  ...NODE_START,
  product: 'node-console',
  manifest: 'manifest-node-console.json',
  bundle: 'tarvesk-node-bundle',
  env: 'DD',
  probe: '.tkn-write-test',
  folderWord: 'каталог узла',
  readOnly: 'каталог узла только для чтения (старый systemd-юнит) — автообновление не сможет ставить пакеты',
};

export const UDP_RELAY: NodeProfile = {
  ...UDP_RELAY_START,
  product: 'udp-relay',
  manifest: 'manifest-udp-relay.json',
  bundle: 'tarvesk-udp-relay-bundle',
  env: 'URT',
  probe: '.tur-write-test',
  folderWord: 'каталог ноды',
  readOnly: 'каталог ноды только для чтения — автообновление не сможет ставить пакеты',
};

export const feedsFor = ({ env, manifest }: NodeProfile): string[] =>
  namedFeeds(process.env[`${env}_UPDATE_FEED`], manifest);

export const keysFor = ({ env }: NodeProfile): string | readonly string[] =>
  process.env[`${env}_UPDATE_PUBKEY`] || UPDATE_PUBKEYS;
