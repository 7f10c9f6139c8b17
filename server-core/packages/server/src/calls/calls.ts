/** Everything that relays calls in this process, as one area. */
import { RELAY_PATH } from '@tarvesk/wire';
import type { Area } from '../runtime/home.ts';
import type { Services } from '../services.ts';
import { createOwnRelays, type OwnRelays } from './own-relays.ts';
import { createRelayTickets, type RelayTickets } from './relay-ticket.ts';
import { createRelayHub } from './web-relay.ts';

export interface Calls {
  readonly tickets: RelayTickets;
  /** Whether a call is being relayed: a restart would cut it. */
  busy(): boolean;
  readonly own: Pick<OwnRelays, 'relay' | 'rendezvous'>;
  readonly area: Area;
}

export function createCalls({
  cfg,
  rules: { clientIp },
  store,
  log,
}: Pick<Services, 'cfg' | 'rules' | 'store' | 'log'>): Calls {
  const tickets = createRelayTickets(store);
  const web = createRelayHub({ ...tickets, clientIp });
  const own = createOwnRelays({ cfg, tickets, log });
  return {
    tickets,
    own,
    busy: () => web.busy() || own.busy(),
    area: {
      upgrades: { [RELAY_PATH]: web.handleUpgrade },
      jobs: [{ name: 'пульс звонков', everyMs: 30_000, run: web.heartbeat }],
      start: own.start,
      stop() {
        web.close();
        own.stop();
      },
    },
  };
}
