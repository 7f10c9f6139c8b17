/** The call relays that a homeserver runs itself: the stealth relay, the reflector and the UDP relay. */
import { errorMessage } from '@tarvesk/basics';
import {
  createRelay,
  createRendezvous,
  createUdpRelay,
  portSetting,
  RENDEZVOUS_PORT,
  UDP_RELAY_PORT,
} from '@tarvesk/relay';
import type { Config } from '../config/index.ts';
import type { RelayTickets } from '../realtime/types.ts';

export interface CallRelays {
  /** Whether a call runs over the stealth relay: an update would cut it. */
  busy(): boolean;
  /** Ends the calls as well, and gives the ports back. */
  stop(): void;
}

interface CallRelayNeeds {
  readonly cfg: Pick<Config, 'relayUrl' | 'startRelay'>;
  readonly tickets: Pick<RelayTickets, 'relayTicketOk'>;
  readonly env?: NodeJS.ProcessEnv;
  /** With the server's own tag, and plain for what tags its lines itself. */
  readonly log: (line: string) => void;
  readonly print: (line: string) => void;
}

interface Service {
  readonly port: number;
  close(): void;
}

/** "stealth://host:8810" gives 8810; an address without a port names a relay that runs elsewhere. */
const relayPort = (relayUrl = ''): number => Number(/:(\d+)\s*$/.exec(relayUrl)?.[1] ?? 0);

/** A relay that can't start is logged, and keeps neither the others nor the server from starting. */
export async function startCallRelays(needs: CallRelayNeeds): Promise<CallRelays> {
  const { cfg, tickets, env = process.env, log, print } = needs;
  const running: Service[] = [];

  async function start<S extends Service>(
    create: () => Promise<S>,
    up: (port: number) => string,
    down: string,
  ): Promise<S | undefined> {
    try {
      const service = await create();
      running.push(service);
      log(`✅ ${up(service.port)}`);
      return service;
    } catch (error) {
      log(`⚠ ${down}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  const wanted = cfg.startRelay !== false && env.TARVESK_NO_INPROC_RELAY !== '1';
  const port = relayPort(cfg.relayUrl);
  const stealth =
    wanted && port
      ? await start(
          async () => {
            const psk = env.TARVESK_RELAY_PSK;
            if (!psk) throw new Error('не задан TARVESK_RELAY_PSK, общий ключ реле и клиентов');
            return createRelay({ psk, port, verify: tickets.relayTicketOk, log: print });
          },
          (bound) => `relay для звонков слушает :${bound}`,
          `relay НЕ запущен на :${port}`,
        )
      : undefined;
  if (wanted) {
    await start(
      async () =>
        createRendezvous({ port: portSetting('TARVESK_RENDEZVOUS_PORT', RENDEZVOUS_PORT, env), log: print }),
      (bound) => `rendezvous (наш STUN) слушает UDP :${bound}`,
      'rendezvous НЕ запущен',
    );
    await start(
      async () =>
        createUdpRelay({ port: portSetting('TARVESK_UDP_RELAY_PORT', UDP_RELAY_PORT, env), log: print }),
      (bound) => `UDP-реле звонков слушает UDP :${bound}`,
      'UDP-реле НЕ запущено',
    );
  }

  return {
    busy: () => (stealth?.calls.size ?? 0) > 0,
    stop() {
      for (const { close } of running.splice(0)) close();
    },
  };
}
