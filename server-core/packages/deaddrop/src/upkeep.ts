/** The node's regular jobs, and what its operator reads about them in the log. */
import { MIB } from '@tarvesk/basics';
import type { Job } from '@tarvesk/service';
import type { Healer } from './healing/healer.ts';
import type { NodeSettings } from './settings.ts';
import type { Store } from './store/store.ts';

export interface UpkeepNeeds {
  store: Store;
  healer: Healer;
  settings: Pick<NodeSettings, 'sweepMs' | 'healMs'>;
  log: (line: string) => void;
}

export function upkeepJobs({ store, healer, settings: { sweepMs, healMs }, log }: UpkeepNeeds): Job[] {
  async function sweep(): Promise<void> {
    await store.lookAtDisk();
    if (store.fault) log(`[deaddrop] ⚠ ${store.fault}`);
    const { delBlobs, delAcks } = await store.sweep();
    if (delBlobs + delAcks > 0) {
      log(`[deaddrop] уборка: −${delBlobs} протухших блобов, −${delAcks} старых ACK`);
    }
    const { blobs, mailboxes, bytes } = store.stats();
    if (blobs === 0) return;
    const size = (bytes / MIB).toFixed(1);
    log(`[deaddrop] в очереди: ${blobs} сообщ. для ${mailboxes} получателей · ${size} МБ`);
  }

  async function heal(): Promise<void> {
    const { backfilled, droppedAck, droppedSurplus } = await healer.healNext();
    if (backfilled + droppedAck + droppedSurplus === 0) return;
    log(`[deaddrop] исцеление: +${backfilled} долив, −${droppedAck} доставлено, −${droppedSurplus} лишних`);
  }

  return [
    { name: 'уборка', everyMs: sweepMs, run: sweep },
    ...(healMs === null ? [] : [{ name: 'исцеление', everyMs: healMs, run: heal }]),
  ];
}
