/** The account's computers with the separate VPN client, and the VPN nodes that it operates. */
import type { Client } from '../types/client.ts';
import { asSent, bankOperations } from '../wallet/operations.ts';
import type { VpnMembers } from './types.ts';

const DAYS = 30;

export function vpnMachines(c: Client) {
  const { order } = bankOperations(c);

  return {
    vpncPairInfo: (code) => order('/api/vpnc/pair/info', { code: asSent(code) }),
    vpncPairApprove: (code, pick, reject) =>
      order('/api/vpnc/pair/approve', {
        code: asSent(code),
        pick: asSent(pick),
        ...(reject && { reject: true }),
      }),
    vpncDevices: () => order('/api/vpnc/devices'),
    vpncDeviceStats: (id, days) =>
      order('/api/vpnc/device/stats', { id: asSent(id), days: Number(days) || DAYS }),
    vpncRevoke: (id) => order('/api/vpnc/revoke', { id: asSent(id) }),

    vpnMyNodes: () => order('/api/vpn/my/nodes'),
    vpnNodeCmd: (nodeId, cmd) => order('/api/vpn/my/nodes/cmd', { nodeId: asSent(nodeId), cmd: asSent(cmd) }),
  } satisfies Partial<VpnMembers>;
}
