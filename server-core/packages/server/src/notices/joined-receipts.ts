/**
 * Sends receipts to other homeservers, a few at a time for each. Those that wait meanwhile are joined for each pair of
 * users, since each request costs a signature here and a check there.
 */

import { createTurns, type Turns, within } from '@tarvesk/basics';
import { WRITTEN_MS } from './route.ts';

export interface Receipt {
  readonly to: string;
  readonly from: string;
  readonly msgIds: readonly string[];
  readonly status: string;
  readonly at?: unknown;
  readonly dev?: unknown;
}

const AT_ONCE = 4;
/** How many messages one receipt may name. */
const MAX_IDS = 500;

interface Waiting {
  receipt: Receipt;
  sent: Promise<void>;
}

interface Server {
  readonly inTurn: Turns;
  readonly waiting: Map<string, Waiting>;
  open: number;
}

export function createJoinedReceipts(post: (receipt: Receipt) => Promise<unknown>) {
  const servers = new Map<string, Server>();
  const open = new Set<Promise<void>>();

  function serverAt(domain: string): Server {
    const known = servers.get(domain);
    if (known) return known;
    const inTurn = createTurns({ places: AT_ONCE });
    const server: Server = { inTurn, waiting: new Map(), open: 0 };
    servers.set(domain, server);
    return server;
  }

  return {
    /** Resolves when the other homeserver has the receipt, or when it waits in the outbox. */
    send(domain: string, receipt: Receipt): Promise<void> {
      const server = serverAt(domain);
      const { inTurn, waiting } = server;
      const key = JSON.stringify([receipt.to, receipt.from, receipt.status, receipt.dev]);
      const held = waiting.get(key);
      if (held && held.receipt.msgIds.length + receipt.msgIds.length <= MAX_IDS) {
        held.receipt = { ...receipt, msgIds: [...held.receipt.msgIds, ...receipt.msgIds] };
        return held.sent;
      }
      const sent = inTurn([receipt.from], async () => {
        if (waiting.get(key) === next) waiting.delete(key);
        await within(WRITTEN_MS, post(next.receipt));
      });
      const next: Waiting = { receipt, sent };
      waiting.set(key, next);
      open.add(sent);
      server.open++;
      const end = () => {
        open.delete(sent);
        if (--server.open === 0) servers.delete(domain);
      };
      sent.then(end, end);
      return sent;
    },

    /** Resolves when no receipt is left in memory. */
    async settled(): Promise<void> {
      await Promise.allSettled(open);
    },
  };
}
