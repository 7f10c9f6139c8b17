/** Runs each relay as a program of its own. */
import { join, resolve } from 'node:path';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { portSetting, type Running, runProgram } from '@tarvesk/service';
import { STEALTH_PORT } from '@tarvesk/transport';
import type { Relay, RelayOptions } from './relay.ts';

export interface UdpServiceOptions {
  readonly port?: number;
  readonly host?: string;
  readonly log?: (line: string) => void;
}

/** Lets a program run until it is stopped, and then calls `end`. */
export function runUntil(end: () => void): Pick<Running, 'closeAll' | 'closed'> {
  const closed = Promise.withResolvers<void>();
  return {
    closeAll() {
      end();
      closed.resolve();
    },
    closed: closed.promise,
  };
}

export const runUdpService = (
  name: string,
  portName: string,
  defaultPort: number,
  create: (options: UdpServiceOptions) => Promise<{ close(): void }>,
): Promise<void> =>
  runProgram({
    name,
    help: `UDP-служба звонков.\n\n  ${portName}   порт UDP (${defaultPort})\n\nПодробнее: docs/call-relays.md`,
    portSetting: portName,
    async start() {
      const service = await create({ port: portSetting(portName, defaultPort) });
      return runUntil(service.close);
    },
  });

const STEALTH_HELP = `
Стелс-реле: передаёт звонки, а снаружи выглядит обычным сайтом.

  TARVESK_RELAY_PSK    общий ключ реле и клиентов (обязателен)
  TARVESK_RELAY_PORT   порт TCP (${STEALTH_PORT})
  TARVESK_TLS_DIR      папка с key.pem и cert.pem; если их нет, они создаются (data/tls)

Подробнее: docs/call-relays.md
`;

export const runStealthRelay = (createRelay: (options: RelayOptions) => Promise<Relay>): Promise<void> =>
  runProgram({
    name: 'relay',
    help: STEALTH_HELP,
    portSetting: 'TARVESK_RELAY_PORT',
    async start() {
      const psk = process.env.TARVESK_RELAY_PSK;
      if (!psk) throw new Error('не задан TARVESK_RELAY_PSK, общий ключ реле и клиентов');
      const folder = process.env.TARVESK_TLS_DIR || join('data', 'tls');
      ensureOwnCert(folder);
      const port = portSetting('TARVESK_RELAY_PORT', STEALTH_PORT);
      const relay = await createRelay({ psk, port, tls: tlsPair(folder) });
      return { ...runUntil(relay.close), facts: [`ключ TLS: ${resolve(folder)}`] };
    },
  });
