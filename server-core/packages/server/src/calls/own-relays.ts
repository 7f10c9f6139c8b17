/** Runs the homeserver's own call relays: the stealth relay, the reflector and the UDP relay. */
import { errorMessage } from '@tarvesk/basics';
import {
  createRelay,
  createRendezvous,
  createUdpRelay,
  type Relay,
  type Started,
  startWhenFree,
} from '@tarvesk/relay';
import { portSetting } from '@tarvesk/service';
import { REFLECTOR_PORT, UDP_RELAY_PORT } from '@tarvesk/transport';
import type { Config } from '../config/index.ts';
import type { RelayTickets } from './relay-ticket.ts';

interface Service {
  readonly port: number;
  close(): void;
}

interface OwnRelayNeeds {
  readonly cfg: Pick<Config, 'relayUrl' | 'startRelay'>;
  readonly tickets: Pick<RelayTickets, 'relayTicketOk'>;
  readonly env?: NodeJS.ProcessEnv;
  readonly log: (line: string) => void;
}

/**
 * The port at the end of a relay's address, such as 8810 in "stealth://host:8810". Without a port the relay runs
 * elsewhere.
 */
const relayPort = (relayUrl = ''): number => Number(/:(\d+)\s*$/.exec(relayUrl)?.[1] ?? 0);

/** The relays don't write to the log, since the server itself logs when they start or fail. */
const silent = { log: () => {} };

export function createOwnRelays({ cfg, tickets, env = process.env, log }: OwnRelayNeeds) {
  const running: { close(): void }[] = [];
  let relay: Started<Relay> | null = null;
  let rendezvous: Started<Service> | null = null;
  let stopped = false;

  async function start<S extends Service>(
    up: string,
    down: string,
    create: () => Promise<S>,
  ): Promise<Started<S>> {
    const started = await startWhenFree(create, {
      up: ({ port }) => log(`✅ ${up}${port}`),
      down: (error) => log(`⚠ ${down}: ${errorMessage(error)}`),
    });
    running.push(started);
    // If the server was told to stop while the relay was starting, the relay is closed at once.
    if (stopped) stop();
    return started;
  }

  async function stealthRelay(port: number): Promise<Relay> {
    const psk = env.TARVESK_RELAY_PSK;
    if (!psk) throw new Error('не задан TARVESK_RELAY_PSK, общий ключ реле и клиентов');
    return createRelay({ psk, port, verify: tickets.relayTicketOk, ...silent });
  }

  /** Closes the relays. Their calls end, and their ports are free again. */
  function stop(): void {
    stopped = true;
    for (const { close } of running.splice(0)) close();
  }

  return {
    /**
     * Starts all relays, and resolves when each has been tried. One that can't start is logged, and holds up nothing
     * else.
     */
    async start() {
      if (cfg.startRelay === false || env.TARVESK_NO_INPROC_RELAY === '1') return;
      const port = relayPort(cfg.relayUrl);
      if (port) {
        const names = ['relay для звонков слушает :', `relay НЕ запущен на :${port}`] as const;
        relay = await start(...names, () => stealthRelay(port));
      }
      rendezvous = await start('rendezvous (наш STUN) слушает UDP :', 'rendezvous НЕ запущен', async () =>
        createRendezvous({ port: portSetting('TARVESK_RENDEZVOUS_PORT', REFLECTOR_PORT, env), ...silent }),
      );
      await start('UDP-реле звонков слушает UDP :', 'UDP-реле НЕ запущено', async () =>
        createUdpRelay({ port: portSetting('TARVESK_UDP_RELAY_PORT', UDP_RELAY_PORT, env), ...silent }),
      );
    },
    /** Whether a call runs over the stealth relay. An update would cut it. */
    busy: (): boolean => (relay?.service?.calls.size ?? 0) > 0,
    /** The stealth relay. Null while it doesn't run. */
    get relay(): Service | null {
      return relay?.service ?? null;
    },
    get rendezvous(): Service | null {
      return rendezvous?.service ?? null;
    },
    stop,
  };
}
