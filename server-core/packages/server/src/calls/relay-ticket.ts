/** Makes and checks the tickets of calls. By them the relays know that a user of this server has set up the call. */
import { createHmac } from 'node:crypto';
import { randomHex, textEqual } from '@tarvesk/crypto/bytes';
import { keptSecret, type Store } from '../store/index.ts';

export function createRelayTickets(store: Pick<Store, '_meta'>) {
  const secret = relaySecret(store);

  const relayTicket = (callId: string): string =>
    createHmac('sha256', secret).update(`tarvesk/relay-ticket/${callId}`).digest('hex').slice(0, 32);

  return {
    relayTicket,
    /** Checks a ticket as it came, of whatever type. */
    relayTicketOk: (callId: string, ticket: unknown): boolean =>
      typeof ticket === 'string' && textEqual(ticket, relayTicket(callId)),
  };
}

export type RelayTickets = ReturnType<typeof createRelayTickets>;

/** The secret behind the tickets. It is kept, so that they stay valid over a restart. */
function relaySecret(store: Pick<Store, '_meta'>): string {
  try {
    return keptSecret(store, 'relaySecret');
  } catch {
    // Calls work without a kept secret too. Only the tickets end with the process.
    return randomHex(32);
  }
}
