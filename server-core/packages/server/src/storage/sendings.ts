/** The chats of a file: who deletes a message or erases a chat takes its files along, and each goes with its last chat. */
import { AppError, inChunks } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import { homeOf } from '@tarvesk/wire';
import type { Blobs } from './blobs.ts';
import type { StorageCore } from './core.ts';
import { originMark, originOfFile, uploaderMark } from './foreign.ts';
import { chatsIn, type MediaIndexEntry, type Sent, sendingsOf } from './media-index.ts';
import { chatOf, type Sending, type Told, tagOf } from './tags.ts';

/** A busy disk takes milliseconds for each. */
const FILES_A_TURN = 20;
/** Of one file. */
const MAX_SENDINGS = 1000;

interface RemoveOptions {
  /** In this chat alone. */
  readonly chat?: string | undefined;
  /** Whether the user may delete what others have written in a room. */
  readonly moderates?: (roomId: string) => boolean;
}

export const sendingOps = (core: StorageCore, blobs: Blobs) => {
  /** Takes the file out of the chats that are meant. True when it is gone with the last one. */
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
   * By its id, which all who may read a file know, it leaves the chats where no message is known to name it: from the others it
   * goes with that. Only those take it away who may delete its message: who uploaded it, both sides of a direct chat, the
   * moderators of a room, and for a copy the users of its homeserver.
   */
  function removeOne(id: string, who: string, { chat, moderates = () => false }: RemoveOptions): boolean {
    const entry = core.index.get(id);
    if (!entry) return false;
    const isOwn = isFrom(who, id, entry);
    // Of what has no chat either, such as Favourites of older releases, others don't know the id.
    if (sendingsOf(entry).length === 0)
      return (isOwn || !(entry.by || originOfFile(id))) && blobs.removeEntry(id);
    return withdraw(id, (sending) => {
      const { dm, room, msg } = sending;
      if (msg !== undefined || (chat !== undefined && chatOf(sending) !== chat)) return false;
      return isOwn || dm?.includes(who) === true || (room !== undefined && moderates(room));
    });
  }

  /** Others get their turn: a chat may have had thousands. Gives how many went. */
  async function removeEach(
    ids: readonly string[],
    owner: string,
    remove: (id: string) => boolean,
  ): Promise<number> {
    let removed = 0;
    for (const some of inChunks(ids, FILES_A_TURN)) {
      removed += core.discard(() => some.filter(remove).length, { isSafe: false });
      if (some.length === FILES_A_TURN) await turnOf([owner]);
      // The server may have ended meanwhile.
      if (!core.index.isOpen) return removed;
    }
    if (ids.length > 0) await reachDisk();
    return removed;
  }

  /** Others are served meanwhile. What the disk refuses now is on it with whatever is written next. */
  const reachDisk = (): Promise<void> => core.index.reached().catch(() => {});

  return {
    withdraw,

    copiesOf: (id: string): string[] => core.index.copiesOf(id),

    remove: (id: string): boolean => core.discard(() => removeCopies(id)),

    /** Gives how many files went; with `who` only what that user may take away. */
    removeAll: (ids: readonly string[], who?: string, options?: RemoveOptions): Promise<number> =>
      removeEach(ids, who ?? '', (id) => removeCopies(id, who, options)),

    /** With the message that names them. Where others may have written under its id, `author` says whose they are. */
    removeOfMessage(chat: string, msgId: string, author?: string): void {
      core.removals.noteChat(chat, msgId, author);
      const files = core.index.filesOf(chat, msgId);
      const isMeant = (sending: Sent, entry: MediaIndexEntry, id: string) =>
        chatOf(sending) === chat && sending.msg === msgId && (!author || isFrom(author, id, entry));
      if (files.length === 0) return;
      core.discard(() => files.filter((id) => withdraw(id, isMeant)), { isSafe: false });
      void reachDisk();
    },

    /** All that was sent to the chat until then, but for what somebody has kept. Gives how many files went. */
    async removeOfChat(chat: string, until: number): Promise<number> {
      core.removals.noteChat(chat);
      const isMeant = (sending: Sent) => chatOf(sending) === chat && sending.at <= until;
      return removeEach(core.index.filesOf(chat), chat, (id) => withdraw(id, isMeant, { sparesKept: true }));
    },

    /** The file was sent to more chats, or the message there that names it is known now. */
    addChats(id: string, told: readonly Told[]): void {
      const entry = core.index.get(id);
      if (!entry) return;
      const before = sendingsOf(entry);
      let [sendings, days] = [before, entry.rdd];
      for (const { rdd, ...sending } of told.map(tagOf)) {
        const isSame = (other: Sending) => chatOf(other) === chatOf(sending);
        // Older releases name no message: they tell nothing new of a chat that is known.
        const isKnown = (other: Sending) => isSame(other) && (other.msg === sending.msg || !sending.msg);
        if (!chatOf(sending) || sendings.some(isKnown)) continue;
        const unnamed = sendings.find((other) => isSame(other) && other.msg === undefined);
        // Its time begins when it is sent, which may be days after the upload.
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

  /** Deletes a file with its copies from other homeservers, and ends what is on its way under its id. */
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
