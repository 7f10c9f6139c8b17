/** Puts together all that relays calls in this process. */
import { RELAY_PATH } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { createOwnRelays } from './own-relays.ts';
import { createRelayTickets } from './relay-ticket.ts';
import { createRelayHub } from './web-relay.ts';

export function createCalls({
  cfg,
  rules: { clientIp },
  store,
  log,
}: Pick<Services, 'cfg' | 'rules' | 'store' | 'log'>) {
  const tickets = createRelayTickets(store);
  const web = createRelayHub({ ...tickets, clientIp });
  const own = createOwnRelays({ cfg, tickets, log });
  return {
    tickets,
    own,
    /** Whether a call is being relayed. A restart would cut it. */
    busy: (): boolean => web.busy() || own.busy(),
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

export type Calls = ReturnType<typeof createCalls>;
