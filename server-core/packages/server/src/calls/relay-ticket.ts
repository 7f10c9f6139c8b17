/** Makes and checks the tickets of calls. A ticket shows a relay that a user of this server has set up the call. */
import { createHmac } from 'node:crypto';
import { randomHex, textEqual } from '@tarvesk/crypto/bytes';
import { keptSecret, type Store } from '../store/index.ts';

export function createRelayTickets(store: Pick<Store, '_meta'>) {
  const secret = relaySecret(store);

  const relayTicket = (callId: string): string =>
    createHmac('sha256', secret).update(`tarvesk/relay-ticket/${callId}`).digest('hex').slice(0, 32);

  return {
    relayTicket,
    /** Checks a ticket from a request, which may be a value of any type. */
    relayTicketOk: (callId: string, ticket: unknown): boolean =>
      typeof ticket === 'string' && textEqual(ticket, relayTicket(callId)),
  };
}

export type RelayTickets = ReturnType<typeof createRelayTickets>;

/** The secret from which tickets are made. It is saved, so that tickets stay valid after a restart. */
function relaySecret(store: Pick<Store, '_meta'>): string {
  try {
    return keptSecret(store, 'relaySecret');
  } catch {
    // The secret can't be saved. Calls work with a new one all the same, but its tickets are worthless after a restart.
    return randomHex(32);
  }
}
