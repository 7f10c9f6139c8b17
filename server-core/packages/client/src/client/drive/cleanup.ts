/** Frees what the account no longer needs on the drive. Stops at the first doubt: what it releases is gone for good. */
import { numberOr, textOr } from '@tarvesk/wire';
import { attempt } from '../../util/attempt.ts';
import { told } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { chunkIdsOfDrive } from './chunk-ids.ts';
import { askPointer } from './pointers.ts';
import type { DriveMembers } from './types.ts';

export const driveCleanup = (c: Client): Pick<DriveMembers, 'driveKeepSet' | 'driveCleanup'> => ({
  /** Lists all chunks that must stay. What the list lacks is erased everywhere, so every doubt is an error. */
  async driveKeepSet({ msgs, pointer }) {
    try {
      const history = await askPointer(c);
      if (history && !history.chunkIds) {
        return { error: 'у бэкапа истории нет списка чанков (старый формат)' };
      }
      const files = msgs.flatMap(({ att }) => chunkIdsOfDrive(att?.drive));
      const favourites = pointer?.chunkIds ?? c.favChunks;
      return { keep: [...new Set([...files, ...favourites, ...(history?.chunkIds ?? [])])] };
    } catch (error) {
      return told(error);
    }
  },

  async driveCleanup(local, { dryRun = false } = {}) {
    const before = await c.driveQuota();
    // The joined Favourites aren't stored: a full drive would refuse them, and with them the clean-up that makes room.
    const synced = await c.favSync(local, { dryRun: true });
    await c.flushDriveForget();
    const { keep, error } = await c.driveKeepSet(synced);
    if (error !== undefined) return { error: `${error} — уборка отменена, иначе он был бы стёрт` };
    if (keep.length === 0)
      return { error: 'нечего сохранять — набор пуст, уборка отменена (защита от стирания всего)' };
    await attempt(() => c.drive.sendPinList(keep));
    const { msgs, favFolders, deleted, localChanged } = synced;
    if (dryRun) {
      const files = msgs.filter(({ att }) => att?.drive).length;
      return { dryRun, keep: keep.length, files, usedBytes: before?.usedBytes };
    }

    const reply = await c.driveReconcileFav(keep);
    if (reply.error) return { error: textOr(reply.error, 'узлы не ответили'), keep: keep.length };
    if (numberOr(reply.nodes, 0) === 0) {
      return { error: 'ни один узел флота не ответил — уборка не выполнена', keep: keep.length };
    }
    const after = await c.driveQuota();
    return {
      ...{ ok: true, keep: keep.length, deleted: reply.deleted, freed: reply.freed, nodes: reply.nodes },
      ...{ beforeBytes: before?.usedBytes, afterBytes: after?.usedBytes },
      ...{ msgs, favFolders, deleted_: deleted, localChanged },
    };
  },
});
