/** Moves messages between sections. Message and comments are sealed anew, so that their new readers can open them. */
import { AppError } from '@tarvesk/basics';
import { type Fields, isFields, listOf, MAX_MOVED_COMMENTS, numberOr } from '@tarvesk/wire';
import { misplaced } from '../../inbound/binding.ts';
import type { Client } from '../../types/client.ts';
import { NOT_SIGNED } from '../journal/open.ts';
import { closedSection, readPost } from '../journal/post-record.ts';
import { openObject, type RoomKey, type SealedObject, sealObject } from '../keys/sealed-object.ts';
import { authorOf, isSignedBy } from '../shared-key/signed-object.ts';

const PAGE = 500;

export interface SectionMovingMembers {
  /**
   * Moves a message to the section `sec`; null is the main chat. `seq` is the message's place in the room's journal.
   */
  moveToSection(roomId: string, msgId: string, seq: number, sec: string | null): Promise<Fields>;
}

export function sectionMoving(c: Client): SectionMovingMembers {
  /** Seals a post or comment with another key, its content unchanged. `was` is the time of its last edit. */
  async function sealAnew(
    roomId: string,
    row: Fields,
    to: RoomKey,
    thread = '',
  ): Promise<SealedObject & { was: number; sigEp?: number }> {
    const post = readPost(roomId, row);
    const key = c.rooms.keys.get(post.keyRoom, post.epoch);
    const object = key && openObject(key, post.nonce, post.ct);
    if (!object) throw new AppError('Нет ключа, чтобы перенести это сообщение', { code: 'no-key' });
    // The homeserver must have sent the wanted post. Another one would now be shown to the new readers.
    if ((object.msgId && object.msgId !== post.msgId) || misplaced(object, { thread }))
      throw new AppError('Сообщение не найдено', { code: 'not-found' });
    const author = authorOf(object);
    // The author's signature stays as it is. So readers need to know the epoch for which it was made.
    const sigEp = author && (post.sigEp ?? post.epoch);
    if (author && !isSignedBy(author.pub, roomId, sigEp ?? 0, object))
      throw new AppError(NOT_SIGNED, { code: 'untrusted' });
    return { ...sealObject(object, to), was: post.editedAt, ...(sigEp !== null && { sigEp }) };
  }

  /**
   * Loads the post's comments that are under the key of a closed section. New readers of the post couldn't open them.
   */
  async function closedComments(roomId: string, thread: string): Promise<Fields[]> {
    const found: Fields[] = [];
    for (let after = 0; found.length < MAX_MOVED_COMMENTS; ) {
      const query = { roomId, thread, after, limit: PAGE };
      const { items, more } = await c.rooms.get('comments', query);
      const rows = listOf(items).filter(isFields);
      const closed = rows.filter((row) => closedSection(row) !== null);
      // The keys of the comments are loaded first. A comment that can't be opened now can't be sealed for new readers.
      await c.rooms.loadKeysFor(roomId, closed);
      found.push(...closed);
      const last = numberOr(rows.at(-1)?.id, 0);
      if (!more || last <= after) break;
      after = last;
    }
    return found.slice(0, MAX_MOVED_COMMENTS);
  }

  return {
    async moveToSection(roomId, msgId, seq, sec) {
      const room = await c.getRoom(roomId);
      const found = await c.rooms.findRow(roomId, msgId, seq);
      if (!found) throw new AppError('Сообщение не найдено', { code: 'not-found' });
      await c.rooms.loadKeysFor(roomId, [found]);
      const { sk, ...key } = await c.rooms.contentKey(room, sec, 'Нет ключа подпапки');
      const post = await sealAnew(roomId, found, key);
      const comments: Fields[] = [];
      for (const comment of found.sec ? await closedComments(roomId, msgId) : []) {
        // A comment that this device can't open stays under its old key.
        const sealed = await sealAnew(roomId, comment, key, msgId).catch(() => null);
        if (sealed) comments.push({ msgId: comment.msgId, ...sealed });
      }
      return c.rooms.sectionRequest(roomId, 'channel-move', {
        msgId,
        sec,
        ...post,
        sk,
        ...(comments.length > 0 && { comments }),
      });
    },
  };
}
