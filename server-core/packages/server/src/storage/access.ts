/** Who may add files to a room, to which chats a file belongs, and how a file is opened. */
import { AppError, errorMessage, type Owner } from '@tarvesk/basics';
import { homeOf, nonEmpty } from '@tarvesk/wire';
import type { StorageManager } from './index.ts';
import type { MediaReader } from './readers.ts';
import { chatNamed, DRIVE_DAYS_MAX, driveDaysOf, type MediaTags, type Sending } from './tags.ts';

/** What files need to know of a room. Null is the answer for a room of another homeserver. */
export interface RoomsOfMedia {
  /** The reason why the user may not add files to the room, or null. */
  mediaRefusal(roomId: string, userId: string): string | null;
  /** After how many days the room's files must be on the distributed drive. */
  mediaDriveDays(roomId: string): number | null;
  /** Whether somebody from the homeserver `domain` is in the room. */
  hasMemberAt(roomId: string, domain: string): boolean | null;
}

interface UploadTarget {
  roomId?: unknown;
  /** The drive days that the client proposes. They count only for a room of another homeserver. */
  dd?: unknown;
  peer?: unknown;
  /** The id of the message that will name the file. */
  msgId?: unknown;
}

interface AccessNeeds {
  storage: Pick<StorageManager, 'openBlob' | 'touch' | 'chatsOf'>;
  rooms: RoomsOfMedia;
}

export const createMediaAccess = ({ storage, rooms }: AccessNeeds) => ({
  /** The chat and the drive days that an upload is stored with. Fails when the user may not add files to the room. */
  groupMediaTag(me: string, { roomId, dd, peer, msgId }: UploadTarget): MediaTags {
    const msg = nonEmpty(msgId) ?? undefined;
    if (typeof roomId !== 'string' || roomId === '') {
      if (peer === me) return { own: chatNamed(me), msg };
      return typeof peer === 'string' && peer !== '' && !peer.startsWith('!') ? { dm: [me, peer], msg } : {};
    }
    if (!roomId.startsWith('!')) return {};
    const refusal = rooms.mediaRefusal(roomId, me);
    if (refusal !== null) throw new AppError(refusal, { status: 403 });
    return { room: roomId, msg, rdd: rooms.mediaDriveDays(roomId) ?? driveDaysOf(dd) ?? DRIVE_DAYS_MAX };
  },

  /**
   * The chats of a file that another homeserver may know: those with its own users. Null when there are none. Older
   * homeservers don't say who they are, and are told all chats.
   */
  chatsFor(id: string, domain: string): readonly Sending[] | null {
    const chats = storage.chatsOf(id);
    if (!domain || chats.length === 0) return chats;
    const isIn = (room: string) => homeOf(room) === domain || rooms.hasMemberAt(room, domain) !== false;
    const theirs = chats.filter(({ dm, room }) =>
      dm ? dm.some((user) => homeOf(user) === domain) : room !== undefined && isIn(room),
    );
    return theirs.length > 0 ? theirs : null;
  },

  /** The drive days that the room has now: they also hold for its older files. 0 for a file without any. */
  groupDaysFor({ room, rdd }: { room: string | null; rdd: number }): number {
    if (!rdd) return 0;
    return (room && rooms.mediaDriveDays(room)) || rdd;
  },

  /**
   * Opens a file for reading, even while it still comes back from the distributed drive. Null when there is no such
   * file. Fails when it can't be had now. `reader` is the one for whom it is fetched.
   */
  async open(id: string, reader?: Owner): Promise<MediaReader | null> {
    try {
      const file = await storage.openBlob(id, reader);
      storage.touch(id);
      return file;
    } catch (error) {
      const text = `файл на Tarvesk-Drive временно недоступен: ${errorMessage(error)}`;
      throw new AppError(text, { status: 503, cause: error });
    }
  },
});

export type MediaAccess = ReturnType<typeof createMediaAccess>;
