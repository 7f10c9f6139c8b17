/** Reports of a VPN exit on this device to the wallet service. */

import { AppError, errorMessage } from '@tarvesk/basics';
import { timeoutSignal } from '../../util/timeout-signal.ts';
import type { Client } from '../types/client.ts';
import { asSent, bankOperations } from '../wallet/operations.ts';
import type { VpnMembers } from './types.ts';

const SPEED_PATH = '/api/vpn/speedtest';
const SPEED_MB = 8;
const SPEED_MS = 60_000;
const MAX_UPLOAD = 4 * 1024 * 1024;

function megabits(bytes: number, since: number): number {
  const seconds = Math.max(1, performance.now() - since) / 1000;
  return Math.round((bytes * 8) / 10_000 / seconds) / 100;
}

export function vpnExit(c: Client) {
  const { order } = bankOperations(c);

  async function transfer(name: string, path: string, options: RequestInit = {}): Promise<Response> {
    const response = await c.bank.fetch(path, { ...options, signal: timeoutSignal(SPEED_MS) });
    if (!response.ok) throw new AppError(`${name} ${response.status}`, { code: 'server-error' });
    return response;
  }

  return {
    async vpnExitAnnounce(body) {
      try {
        return await order('/api/vpn/exit/announce', body);
      } catch (failure) {
        const error = errorMessage(failure);
        return { ok: false, error, disabled: /выключены администратором|disabled/i.test(error) };
      }
    },

    vpnExitUsage: (exitId, items) => c.bank.signed('/api/vpn/exit/usage', { exitId: asSent(exitId), items }),

    async vpnExitSpeedTest(mb = SPEED_MB) {
      const start = performance.now();
      const response = await transfer('speedtest', `${SPEED_PATH}?mb=${mb}`);
      const bytes = new Uint8Array(await response.arrayBuffer());
      const down = megabits(bytes.length, start);

      const body = bytes.subarray(0, MAX_UPLOAD);
      const upStart = performance.now();
      const headers = { 'content-type': 'application/octet-stream' };
      await transfer('speedtest up', SPEED_PATH, { method: 'POST', headers, body });
      return { down, up: megabits(body.length, upStart) };
    },
  } satisfies Partial<VpnMembers>;
}
