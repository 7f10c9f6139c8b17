/** Deleting a journal post for everyone. */
import { asText } from '@tarvesk/wire';
import { canModerate, participantsOf, unpinGone } from '../../rooms/index.ts';
import { isSecOwner } from '../../sections/index.ts';
import { authorOf } from '../../store/index.ts';
import { change, NO_MESSAGE, ok, type RoomOperation, type RoomOpNeeds, refuse } from '../context.ts';
import { tellDeleted } from './deletion-notice.ts';

export const journalDelete = (needs: RoomOpNeeds): Record<string, RoomOperation> => {
  const { store, storage, events, rules } = needs;
  return {
    'channel-delete': change(({ room, me, isPart, params, after }) => {
      const msgId = asText(params.msgId);
      const found = store.getChannelPost(room.id, msgId);
      if (!found) return refuse(404, NO_MESSAGE);
      const { from: editor, sec } = found.post;
      const from = authorOf(found.post);
      // Sections keep the names of owners who left or were banned.
      const ownsSection = isPart && isSecOwner(room, sec, me);
      if (from !== me && !canModerate(room, me) && !ownsSection)
        return refuse(403, 'Нет прав удалять это сообщение');

      store.deleteChannelPost(room.id, msgId);
      if (unpinGone(room, [msgId])) {
        store.saveRoom(room);
        after(() => events.broadcastRoomSettings(room));
      }
      const comments = store.commentsDeleteThread(room.id, msgId);
      after(() => {
        for (const id of comments) storage.removeOfMessage(room.id, id);
      });
      if (comments.length > 0) {
        store.logDel('comment-delete', {
          userId: me,
          target: room.id,
          n: comments.length,
          detail: `вместе с постом ${msgId}`,
        });
      }
      const detail = from === me ? msgId : `${msgId} (автор ${from})`;
      store.logDel('post-delete', { userId: me, target: room.id, detail });

      // Their own devices have copies of what they wrote.
      for (const writer of new Set([from, editor]))
        if (writer && rules.isLocal(writer)) store.takeAway(writer, msgId, room.id);
      // His homeserver has the files, also when he has left.
      const author = from && !rules.isLocal(from) ? [from] : [];
      const told = participantsOf(room);
      tellDeleted(needs, { roomId: room.id, msgId, after }, [...new Set([...told, ...author])]);
      return ok({ ok: true, msgId, affected: told.length });
    }),
  };
};
