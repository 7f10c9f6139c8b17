/** What administrators ask of their homeserver. Replies are given as they come. Other users get the status 403. */
import { CLIENT, type Fields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

type Reply = Promise<Fields>;

export interface AdminMembers {
  adminInfo(): Reply;
  adminStorage(): Reply;
  /** `addPath` is an absolute folder of the server; `maxBytes` is at least 64 MiB. */
  adminSetStorage(options: { retention?: string; addPath?: string; maxBytes?: number }): Reply;
  /** Saves settings of the cluster. They take effect at the server's next start. */
  adminSetCluster(options?: Fields): Reply;
  /** Gives the IP addresses that the cluster's domain has now. */
  adminClusterDnsPeers(): Reply;
  adminUpdateCheck(): Reply;
  adminSetUpdateMirror(mirror: string): Reply;
  adminSetUdp(options?: Fields): Reply;
  adminTier(): Reply;
  adminSetTier(options?: Fields): Reply;
  adminTierRun(): Reply;
  adminDrives(): Reply;
  /** The id of a drive or node is 64 hex digits. */
  adminDriveAdd(id: string, label?: string): Reply;
  adminDriveRemove(id: string): Reply;
  adminDriveCheck(id: string): Reply;
  adminDriveLabel(id: string, label: string): Reply;
}

export function admin(c: Client): AdminMembers {
  const read = (path: string) => (): Reply => c._get(`${CLIENT}admin/${path}`);
  const change =
    <Given extends unknown[]>(path: string, body: (...given: Given) => object = () => ({})) =>
    (...given: Given): Reply =>
      c._post(`${CLIENT}admin/${path}`, body(...given));
  const asGiven = (options: Fields = {}): Fields => options;

  return {
    adminInfo: read('info'),
    adminStorage: read('storage'),
    adminSetStorage: change('storage', asGiven),
    adminSetCluster: change('cluster', asGiven),
    adminClusterDnsPeers: read('cluster/dns-peers'),
    adminUpdateCheck: change('update-check'),
    adminSetUpdateMirror: change('update-mirror', (mirror: string) => ({ mirror })),
    adminSetUdp: change('udp', asGiven),
    adminTier: read('tier'),
    adminSetTier: change('tier', asGiven),
    adminTierRun: change('tier/run'),
    adminDrives: read('drives'),
    adminDriveAdd: change('drives', (id: string, label?: string) => ({ add: { id, label } })),
    adminDriveRemove: change('drives', (remove: string) => ({ remove })),
    adminDriveCheck: change('drives', (check: string) => ({ check })),
    adminDriveLabel: change('drives', (id: string, label: string) => ({ label: { id, label } })),
  };
}
