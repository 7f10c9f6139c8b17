/** Which chunks of the account must live. Whatever is missing here is erased everywhere, so every doubt is an error. */
import { errorMessage } from '@tarvesk/basics';
import type { Client } from '../types/client.ts';
import { chunkIdsOfDrive } from './chunk-ids.ts';
import { askPointer } from './pointers.ts';
import type { DriveMembers } from './types.ts';

export const keepSet = (c: Client): Pick<DriveMembers, 'driveKeepSet'> => ({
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
      return { error: errorMessage(error) };
    }
  },
});
