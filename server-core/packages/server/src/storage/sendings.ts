/**
 * Knows to which chats a file was sent. The file leaves a chat when its message is deleted or the chat erased, and is
 * deleted with its last chat.
 */
import { AppError, inChunks } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import { homeOf } from '@tarvesk/wire';
import type { Blobs } from './blobs.ts';
import type { StorageCore } from './core.ts';
import { originMark, originOfFile, uploaderMark } from './foreign.ts';
import { chatsIn, type MediaIndexEntry, type Sent, sendingsOf } from './media-index.ts';
import { chatOf, type Sending, type Told, tagOf } from './tags.ts';

/** After so many files others are served. On a busy disk each file takes milliseconds. */
const FILES_A_TURN = 20;
/** How many chats one file may have. */
const MAX_SENDINGS = 1000;

interface RemoveOptions {
  /** The only chat that the file leaves. */
  readonly chat?: string | undefined;
  /** Whether the user may delete other people's messages in a room. */
  readonly moderates?: (roomId: string) => boolean;
}

export const sendingOps = (core: StorageCore, blobs: Blobs) => {
  /** Takes a file out of the chats for which `isMeant` is true. True when it was deleted with its last chat. */
  function withdraw(
    id: string,
    isMeant: (sending: Sent, entry: MediaIndexEntry, id: string) => boolean,
    { sparesKept = false } = {},
  ): boolean {
    const entry = core.index.get(id);
    if (!entry) return false;
    const sendings = sendingsOf(entry);
    const left = sendings.filter((sending) => !isMeant(sending, entry, id));
    if (left.length === 0 && !(sparesKept && entry.keep)) return blobs.removeEntry(id);
    if (left.length < sendings.length) core.update(id, chatsIn(left));
    return false;
  }

  function isFrom(who: string, id: string, { by }: MediaIndexEntry): boolean {
    const origin = originOfFile(id);
    return origin ? origin === originMark(homeOf(who)) : by === uploaderMark(who);
  }

  /**
   * Deletes a file for a user who names its id, which everybody knows who may read the file. So the user must have
   * uploaded it, be in its direct chat, or moderate its room. Files of another homeserver may also be deleted by its
   * users.
   *
   * The file stays in chats where a message names it. There it goes when that message is deleted.
   */
  function removeOne(id: string, who: string, { chat, moderates = () => false }: RemoveOptions): boolean {
    const entry = core.index.get(id);
    if (!entry) return false;
    const isOwn = isFrom(who, id, entry);
    // A file without a chat is known only to the user who has saved it.
    if (sendingsOf(entry).length === 0)
      return (isOwn || !(entry.by || originOfFile(id))) && blobs.removeEntry(id);
    return withdraw(id, (sending) => {
      const { dm, room, msg } = sending;
      if (msg !== undefined || (chat !== undefined && chatOf(sending) !== chat)) return false;
      return isOwn || dm?.includes(who) === true || (room !== undefined && moderates(room));
    });
  }

  /** Removes files in steps, so that others are served in between. Gives how many were deleted. */
  async function removeEach(
    ids: readonly string[],
    owner: string,
    remove: (id: string) => boolean,
  ): Promise<number> {
    let removed = 0;
    for (const some of inChunks(ids, FILES_A_TURN)) {
      removed += core.discard(() => some.filter(remove).length, { isSafe: false });
      if (some.length === FILES_A_TURN) await turnOf([owner]);
      // The homeserver is shutting down.
      if (!core.index.isOpen) return removed;
    }
    if (ids.length > 0) await reachDisk();
    return removed;
  }

  /** Waits until the deletions are on the disk. If it refuses them, they are written with the next change. */
  const reachDisk = (): Promise<void> => core.index.reached().catch(() => {});

  return {
    withdraw,

    copiesOf: (id: string): string[] => core.index.copiesOf(id),

    remove: (id: string): boolean => core.discard(() => removeCopies(id)),

    /** Deletes files, and gives their number. With `who` only those that the user may delete. */
    removeAll: (ids: readonly string[], who?: string, options?: RemoveOptions): Promise<number> =>
      removeEach(ids, who ?? '', (id) => removeCopies(id, who, options)),

    /**
     * Deletes the files of a message. Several people may have used the same message id: then `author` says whose files
     * are meant.
     */
    removeOfMessage(chat: string, msgId: string, author?: string): void {
      core.removals.noteChat(chat, msgId, author);
      const files = core.index.filesOf(chat, msgId);
      const isMeant = (sending: Sent, entry: MediaIndexEntry, id: string) =>
        chatOf(sending) === chat && sending.msg === msgId && (!author || isFrom(author, id, entry));
      if (files.length === 0) return;
      core.discard(() => files.filter((id) => withdraw(id, isMeant)), { isSafe: false });
      void reachDisk();
    },

    /**
     * Deletes all files that were sent to a chat until then, but for those that somebody has kept. Gives their number.
     */
    async removeOfChat(chat: string, until: number): Promise<number> {
      core.removals.noteChat(chat);
      const isMeant = (sending: Sent) => chatOf(sending) === chat && sending.at <= until;
      return removeEach(core.index.filesOf(chat), chat, (id) => withdraw(id, isMeant, { sparesKept: true }));
    },

    /** Notes further chats to which a file was sent, or the message that names it in a known one. */
    addChats(id: string, told: readonly Told[]): void {
      const entry = core.index.get(id);
      if (!entry) return;
      const before = sendingsOf(entry);
      let [sendings, days] = [before, entry.rdd];
      for (const { rdd, ...sending } of told.map(tagOf)) {
        const isSame = (other: Sending) => chatOf(other) === chatOf(sending);
        // Older releases name no message. If the chat is known, they add nothing.
        const isKnown = (other: Sending) => isSame(other) && (other.msg === sending.msg || !sending.msg);
        if (!chatOf(sending) || sendings.some(isKnown)) continue;
        const unnamed = sendings.find((other) => isSame(other) && other.msg === undefined);
        // The auto-delete period begins when the file is sent. That may be days after its upload.
        sendings = [...sendings.filter((other) => other !== unnamed), { ...sending, at: core.now() }];
        days ||= rdd;
      }
      if (sendings === before) return;
      if (sendings.length > MAX_SENDINGS)
        throw new AppError('Файл отправлен слишком много раз: загрузите его заново', { status: 413 });
      core.change(() => core.update(id, { ...chatsIn(sendings), ...(days && { rdd: days }) }));
    },

    isOwn: (id: string, userId: string): boolean => core.index.get(id)?.by === uploaderMark(userId),

    chatsOf(id: string): readonly Sending[] {
      const entry = core.index.get(id);
      return entry ? sendingsOf(entry) : [];
    },
  };

  /** Deletes a file with all copies from other homeservers, and refuses uploads of it that are still on their way. */
  function removeCopies(id: string, who?: string, options: RemoveOptions = {}): boolean {
    const copies = core.index.copiesOf(id);
    const gone = copies.filter((copy) =>
      who === undefined ? blobs.removeEntry(copy) : removeOne(copy, who, options),
    );
    if (copies.length === 0 || gone.length > 0) core.removals.note(id, who);
    return gone.length > 0;
  }
};

export type Sendings = ReturnType<typeof sendingOps>;
