/** What rooms and chats ask of the files that belong to them. */
import { AppError, errorMessage, type Owner } from '@tarvesk/basics';
import { homeOf, nonEmpty } from '@tarvesk/wire';
import type { StorageManager } from './index.ts';
import type { MediaReader } from './readers.ts';
import { chatNamed, DRIVE_DAYS_MAX, driveDaysOf, type MediaTags, type Sending } from './tags.ts';

/** How media see rooms; null stands for one that is not held here. */
export interface RoomsOfMedia {
  /** Why this user may not add files to the room; null when nothing stands against it. */
  mediaRefusal(roomId: string, userId: string): string | null;
  /** Within how many days the room's files must be on the drive fleet. */
  mediaDriveDays(roomId: string): number | null;
  /** Whether somebody of that homeserver takes part; null for a room that lives elsewhere. */
  hasMemberAt(roomId: string, domain: string): boolean | null;
}

interface UploadTarget {
  roomId?: unknown;
  /** The days that the client proposes for a room that is not held here. */
  dd?: unknown;
  peer?: unknown;
  /** The message that is to name the file. */
  msgId?: unknown;
}

interface AccessNeeds {
  storage: Pick<StorageManager, 'openBlob' | 'touch' | 'chatsOf'>;
  rooms: RoomsOfMedia;
}

export const createMediaAccess = ({ storage, rooms }: AccessNeeds) => ({
  /** The retention tags of an upload. Refuses one that the room does not take. */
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
   * What another homeserver is told of a file's chats: those that its own people are in. Null when they are in none of them. Older
   * ones don't say who asks.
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

  /** A room's later change of its drive days holds for files that are stored already. 0 for files without any. */
  groupDaysFor({ room, rdd }: { room: string | null; rdd: number }): number {
    if (!rdd) return 0;
    return (room && rooms.mediaDriveDays(room)) || rdd;
  },

  /**
   * To read a file, also while it comes back from the drive fleet. Null when nobody has it any more; fails when it can't be had
   * now. `reader` names who pays for the way.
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
