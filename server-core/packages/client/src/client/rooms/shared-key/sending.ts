/** Writes into groups that share one key: sealed once for everybody, signed by the author. */
import { canReadSec, isManager } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import type { Client } from '../../types/client.ts';
import { codedError } from '../coded-error.ts';
import { type RoomKey, type SealedObject, sealObject } from '../keys/sealed-object.ts';
import type { RoomView } from '../room-view.ts';
import { signObject } from './signed-object.ts';

export interface SharedKeySending {
  /** The key of the shared group; the error tells the user what to do when there is none. */
  groupKeyFor(room: RoomView): Promise<RoomKey>;
  /** Signs the object in the user's name and seals it. */
  sealSigned(roomId: string, key: RoomKey, inner: object): Promise<SealedObject>;
}

export interface SharedKeySendingMembers {
  isGkRoom(roomId: string): boolean;
}

export function sharedKeySending(c: Client): SharedKeySendingMembers & { rooms: SharedKeySending } {
  return {
    isGkRoom: (roomId) => c._gkRooms.has(roomId),

    rooms: {
      async groupKeyFor(room) {
        // Nobody will ever give the key to who has left, nor let him change it.
        if (room.members?.length && !canReadSec(room, null, c.userId))
          throw codedError('not-member', 'Вы не участник');
        const epoch = await c.rooms.freshEpoch(room, null);
        const key = await c.rooms.writingKey(room, { epoch });
        if (key) return key;

        void c.requestChannelKeys(room.id);
        c.rooms.askOwnDevices(room.id);
        // Perhaps nobody holds it: then a manager opens the next epoch.
        if (isManager(room, c.userId)) void attempt(() => c.gkHeal(room.id));
        throw codedError('gk-nokey', 'Ждём ключ группы от участников — попробуйте через минуту');
      },

      async sealSigned(roomId, key, inner) {
        const author = { ...(await c.rooms.authorKey()), from: c.userId };
        return sealObject(signObject(roomId, key.epoch, inner, author), key);
      },
    },
  };
}
