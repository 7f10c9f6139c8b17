/** Writes into groups that share one key: sealed once for everybody, signed by the author. */
import { encryptBlob } from '@tarvesk/crypto';
import { bytesToHex, hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields, nonEmpty } from '@tarvesk/wire';
import { isManager, secById, secOpen } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { RequestError, statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, isSharedKeyGroup, type RoomView } from '../room-view.ts';
import { signObject } from './signed-object.ts';

const POST_PATH = `${CLIENT}rooms/channel/post`;
const RETRIES = 2;
const ROTATION_TRIES = 3;

/** A key to seal with, and the epoch that readers look it up by. */
export interface RoomKey {
  readonly epoch: number;
  readonly hex: string;
}

export interface SealedObject {
  readonly epoch: number;
  readonly ct: string;
  readonly nonce: string;
}

export interface SharedKeySending {
  sharesKey(room: RoomView | null | undefined): boolean;
  /** The key of the shared group; the error tells the user what to do when there is none. */
  groupKeyFor(room: RoomView): Promise<RoomKey>;
  postSigned(room: RoomView, inner: object): Promise<Fields>;

  /**
   * Checks that this user may write there and gives the key for it. `sk` 1: the section has a key of its own. For an open
   * section and the main chat it is the shared group's.
   */
  keyForPost(room: RoomView, sec: string | null): Promise<RoomKey & { sk: 0 | 1 }>;
  /** Signs the object in the user's name and seals it. */
  sealSigned(roomId: string, key: RoomKey, inner: object): Promise<SealedObject>;
}

export interface SharedKeySendingMembers {
  isGkRoom(roomId: string): boolean;
}

export function sealObject(object: object, { epoch, hex }: RoomKey): SealedObject {
  const { nonce, ciphertext } = encryptBlob(utf8(JSON.stringify(object)), hexToBytes(hex));
  return { epoch, ct: bytesToHex(ciphertext), nonce: bytesToHex(nonce) };
}

/**
 * Runs a post of sealed content. A 409 says that the room's keys or sections have changed meanwhile: it is sealed anew for
 * the room as it is now.
 */
export async function postSealed<Result>(
  c: Pick<Client, 'getRoom'>,
  room: RoomView,
  post: (room: RoomView, refusal?: RequestError) => Promise<Result>,
): Promise<Result> {
  let current = room;
  let refusal: RequestError | undefined;
  for (let retries = 0; ; retries++) {
    try {
      return await post(current, refusal);
    } catch (error) {
      if (statusOf(error) !== 409 || retries >= RETRIES) throw error;
      refusal = error instanceof RequestError ? error : undefined;
      current = await c.getRoom(room.id);
    }
  }
}

type Needs = Pick<
  Client,
  'rooms' | '_gkRooms' | '_post' | 'getRoom' | 'gkHeal' | 'requestChannelKeys' | 'rotateGk' | 'userId'
>;

export function sharedKeySending(c: Needs): { members: SharedKeySendingMembers; sending: SharedKeySending } {
  /** The room after its key was changed, by this device or by another participant who was faster. */
  async function withFreshEpoch(room: RoomView, tries = ROTATION_TRIES): Promise<RoomView> {
    if (!room.keyStale) return room;
    try {
      const { epoch } = await c.rotateGk(room.id, epochOf(room));
      return { ...room, keyEpoch: epoch };
    } catch (error) {
      const fresh = await c.getRoom(room.id);
      // The removed member holds the key of a stale epoch. Perhaps one more has left since it was changed.
      const isDueAgain = fresh.keyStale && epochOf(fresh) > epochOf(room) && tries > 1;
      if (fresh.keyStale && !isDueAgain) throw error;
      return withFreshEpoch(fresh, tries - 1);
    }
  }

  const members: SharedKeySendingMembers = {
    isGkRoom: (roomId) => c._gkRooms.has(roomId),
  };

  return {
    members,
    sending: {
      sharesKey: isSharedKeyGroup,

      async groupKeyFor(room) {
        const current = await withFreshEpoch(room);
        const key = await c.rooms.writingKey(current);
        if (key) return key;

        void c.requestChannelKeys(room.id);
        c.rooms.askOwnDevices(room.id);
        // Perhaps nobody holds it: then a manager opens the next epoch.
        if (isManager(current, c.userId)) void attempt(() => c.gkHeal(room.id));
        const text = 'Ждём ключ группы от участников — попробуйте через минуту';
        throw Object.assign(new Error(text), { code: 'gk-nokey' });
      },

      postSigned: (room, inner) =>
        postSealed(c, room, async (current) => {
          const { sec = null, msgId }: Fields = { ...inner };
          const { sk, ...key } = await c.rooms.keyForPost(current, nonEmpty(sec));
          const sealed = await c.rooms.sealSigned(current.id, key, inner);
          return c._post(POST_PATH, { roomId: current.id, msgId, ...sealed, ...(sec ? { sec, sk } : {}) });
        }),

      async keyForPost(room, sec) {
        if (sec) c.rooms.assertMayPost(room, sec);
        const hasOwnKey = sec !== null && secById(room, sec) !== null && !secOpen(room, sec);
        if (!hasOwnKey) return { ...(await c.rooms.groupKeyFor(room)), sk: 0 };
        return { ...(await c.rooms.sectionKeyFor(room, sec)), sk: 1 };
      },

      async sealSigned(roomId, key, inner) {
        const author = { ...(await c.rooms.authorKey()), from: c.userId };
        return sealObject(signObject(roomId, key.epoch, inner, author), key);
      },
    },
  };
}
