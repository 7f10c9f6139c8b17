/** Deleting a journal post for everyone. */
import { inChunks } from '@tarvesk/basics';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import { asText } from '@tarvesk/wire';
import { payerOf } from '../../delivery/index.ts';
import { canModerate, participantsOf, unpinGone } from '../../rooms/index.ts';
import { isSecOwner, secKeyRoom } from '../../sections/index.ts';
import { authorOf } from '../../store/index.ts';
import {
  change,
  NO_MESSAGE,
  ok,
  type RoomOpContext,
  type RoomOpNeeds,
  type RoomOpResult,
  type RoomOps,
  refuse,
} from '../context.ts';
import { tellDeleted, tellHomes } from './deletion-notice.ts';

const FILES_A_STEP = 200;

/** Deletes what belongs to deleted posts: reactions, comments and files. True when one of the posts was pinned or kept. */
export function takeBelow(
  needs: RoomOpNeeds,
  context: RoomOpContext,
  posts: readonly string[],
  why: string,
): boolean {
  const { store, storage } = needs;
  const { room, me, after } = context;
  const comments = store.deleteBelowPosts(room.id, posts);
  if (comments.length > 0)
    store.logDel('comment-delete', { userId: me, target: room.id, n: comments.length, detail: why });
  after(async () => {
    for (const some of inChunks([...posts, ...comments.map(({ msgId }) => msgId)], FILES_A_STEP)) {
      for (const id of some) storage.removeOfMessage(room.id, id);
      await turnOfRoom([room.id]);
    }
  });
  tellHomes(needs, context, comments);
  return unpinGone(room, posts);
}

/**
 * Refuses to delete an unknown message, but notes the deletion. On a bad line it may arrive before its message, which
 * is then deleted when it comes.
 */
export function notThere(
  { store, storage, rules, intake }: RoomOpNeeds,
  { room, me, isPart, params }: RoomOpContext,
  text: string,
): RoomOpResult {
  if (isPart) {
    intake.needful.take(payerOf(rules, me), params);
    store.markPurged(me, [params.msgId], room.id);
    storage.removeOfMessage(room.id, asText(params.msgId), me);
  }
  return refuse(404, text);
}

/** Whether the author has deleted the message before it came. */
export const wasDeleted = ({ store }: RoomOpNeeds, { room, me }: RoomOpContext, msgId: string): boolean =>
  store.isPurged(me, msgId, room.id, { roomId: room.id, from: me });

/**
 * Whether the id belongs to another post or comment, or to somebody else's message from before the group had a journal.
 * Deleting one of them would take the other with it.
 */
export const isTaken = ({ store }: RoomOpNeeds, { room, me }: RoomOpContext, msgId: string): boolean =>
  store.hasChannelPostId(room.id, msgId) ||
  store.commentGet(room.id, msgId) !== null ||
  store.findMessage(msgId, ({ roomId, envelope }) => roomId === room.id && envelope?.from !== me) !== null;

export const journalDelete: RoomOps = (needs) => {
  const { store, rules } = needs;
  return {
    'channel-delete': change((context) => {
      const { room, me, params, after, save } = context;
      const msgId = asText(params.msgId);
      const found = store.getChannelPost(room.id, msgId);
      if (!found) return notThere(needs, context, NO_MESSAGE);
      const { from: editor, sec, sk, epoch = 1 } = found.post;
      const from = authorOf(found.post);
      if (from !== me && !canModerate(room, me) && !isSecOwner(room, sec, me))
        return refuse(403, 'Нет прав удалять это сообщение');

      store.deleteChannelPost(room.id, msgId);
      if (takeBelow(needs, context, [msgId], `вместе с постом ${msgId}`)) save();
      const detail = from === me ? msgId : `${msgId} (автор ${from})`;
      store.logDel('post-delete', { userId: me, target: room.id, detail });

      // Devices of the author and the last editor have copies of the text.
      for (const writer of new Set([from, editor]))
        if (writer && rules.isLocal(writer)) store.takeAway(writer, msgId, room.id);
      // Everybody who had the key may have the post's files on his homeserver, even if he has left the room since.
      const keyRoom = sk && sec ? secKeyRoom(room.id, sec) : room.id;
      const readers = room.gk ? store.channelKeyHolders(keyRoom, epoch) : [];
      const away = [from ?? [], readers].flat().filter((user) => !rules.isLocal(user));
      const told = participantsOf(room);
      tellDeleted(needs, { roomId: room.id, msgId, gone: true, after }, [...new Set([...told, ...away])]);
      return ok({ ok: true, msgId, affected: told.length });
    }),
  };
};
