/** Tickets by which the call relays tell legs of calls that a user of this server set up. */
import { createHmac } from 'node:crypto';
import { randomHex, textEqual } from '@tarvesk/crypto/bytes';
import { keptSecret, type Store } from '../store/index.ts';

export function createRelayTickets(store: Pick<Store, '_meta'>) {
  const secret = relaySecret(store);

  const relayTicket = (callId: string): string =>
    createHmac('sha256', secret).update(`tarvesk/relay-ticket/${callId}`).digest('hex').slice(0, 32);

  return {
    relayTicket,
    /** Judges the ticket as it came. */
    relayTicketOk: (callId: string, ticket: unknown): boolean =>
      typeof ticket === 'string' && textEqual(ticket, relayTicket(callId)),
  };
}

export type RelayTickets = ReturnType<typeof createRelayTickets>;

/** Kept, so that tickets stay valid over a restart. */
function relaySecret(store: Pick<Store, '_meta'>): string {
  try {
    return keptSecret(store, 'relaySecret');
  } catch {
    // Calls work all the same; only the tickets do not outlive the process.
    return randomHex(32);
  }
}
