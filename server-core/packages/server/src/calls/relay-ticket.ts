/** Tickets by which the call relays tell legs of calls that a user of this server set up. */
import { createHmac, timingSafeEqual } from 'node:crypto';
import { randomHex } from '@tarvesk/crypto/bytes';
import type { Store } from '../store/index.ts';

export interface RelayTickets {
  relayTicket(callId: string): string;
  /** Judges the ticket as it came. */
  relayTicketOk(callId: string, ticket: unknown): boolean;
}

/** Until then calls of clients that know no tickets are relayed, unless the server is set to "strict". */
const RELAY_STRICT_AT = Date.parse('2026-11-01T00:00:00Z');
const SECRET_KEY = 'relaySecret';

interface RelayTicketOptions {
  store: Pick<Store, '_meta'>;
  relayAuth?: string | undefined;
  now: () => number;
}

export function createRelayTickets({ store, relayAuth, now }: RelayTicketOptions): RelayTickets {
  const secret = relaySecret(store);

  const relayTicket = (callId: string): string =>
    createHmac('sha256', secret).update(`tarvesk/relay-ticket/${callId}`).digest('hex').slice(0, 32);

  return {
    relayTicket,
    relayTicketOk(callId, ticket) {
      if (typeof ticket === 'string' && /^[0-9a-f]{32}$/.test(ticket)) {
        return timingSafeEqual(Buffer.from(ticket), Buffer.from(relayTicket(callId)));
      }
      return relayAuth !== 'strict' && now() < RELAY_STRICT_AT;
    },
  };
}

/** Kept, so that tickets stay valid over a restart. */
function relaySecret(store: Pick<Store, '_meta'>): string {
  const fresh = randomHex(32);
  try {
    const kept = store._meta(SECRET_KEY);
    if (kept) return kept;
    store._meta(SECRET_KEY, fresh);
  } catch {
    // Calls work all the same; only the tickets do not outlive the process.
  }
  return fresh;
}
