/**
 * Receipts for users of one other homeserver go out a few at a time. What waits meanwhile is joined for each pair of users:
 * every request costs a signature here and a check there.
 */

import { within } from '@tarvesk/basics';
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
/** What one request may name. */
const MAX_IDS = 500;

interface Waiting {
  receipt: Receipt;
  readonly sent: PromiseWithResolvers<void>;
}

export function createJoinedReceipts(post: (receipt: Receipt) => Promise<unknown>) {
  const servers = new Map<string, { running: number; waiting: Map<string, Waiting> }>();
  const open = new Set<Promise<void>>();

  async function run(domain: string): Promise<void> {
    const server = servers.get(domain);
    if (!server || server.running >= AT_ONCE) return;
    const [next] = server.waiting;
    if (!next) {
      if (server.running === 0) servers.delete(domain);
      return;
    }
    const [key, { receipt, sent }] = next;
    server.waiting.delete(key);
    server.running++;
    try {
      await within(WRITTEN_MS, post(receipt));
      sent.resolve();
    } catch (error) {
      sent.reject(error);
    } finally {
      server.running--;
      void run(domain);
    }
  }

  return {
    /** Resolves when the receipt is handed over or waits in the outbox. */
    send(domain: string, receipt: Receipt): Promise<void> {
      const server = servers.get(domain) ?? { running: 0, waiting: new Map() };
      servers.set(domain, server);
      const key = JSON.stringify([receipt.to, receipt.from, receipt.status, receipt.dev]);
      const held = server.waiting.get(key);
      if (held && held.receipt.msgIds.length + receipt.msgIds.length <= MAX_IDS) {
        held.receipt = { ...receipt, msgIds: [...held.receipt.msgIds, ...receipt.msgIds] };
        return held.sent.promise;
      }
      // A full one goes out under a key of its own, before those that came later.
      if (held) {
        server.waiting.delete(key);
        server.waiting.set(`${key}${held.receipt.msgIds[0]}`, held);
      }
      const sent = Promise.withResolvers<void>();
      server.waiting.set(key, { receipt, sent });
      open.add(sent.promise);
      const end = () => void open.delete(sent.promise);
      sent.promise.then(end, end);
      void run(domain);
      return sent.promise;
    },

    /** When all receipts are out or in the outbox. */
    async settled(): Promise<void> {
      await Promise.allSettled(open);
    },
  };
}
