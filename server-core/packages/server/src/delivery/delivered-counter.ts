/**
 * Counts the messages that were delivered here, for the network's statistics. It notes neither senders nor recipients.
 */
import type { Store } from '../store/index.ts';

const KEY = 'stats_delivered_total';

export function createDeliveredCounter(store: Pick<Store, '_meta'>) {
  let total = Number(store._meta(KEY)) || 0;
  let dirty = false;
  return {
    bumpDelivered(count = 1) {
      total += count;
      dirty = true;
    },
    total: (): number => total,
    persistDelivered() {
      if (!dirty) return;
      try {
        store._meta(KEY, String(total));
        dirty = false;
      } catch {
        // The count can't be saved now. It is tried again in 30 seconds.
      }
    },
  };
}

export type DeliveredCounter = ReturnType<typeof createDeliveredCounter>;
