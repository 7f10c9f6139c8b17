/** The route by which a user deletes a message for everyone. */
import { asText, type Fields } from '@tarvesk/wire';
import { NO_MESSAGE } from '../../room-ops/index.ts';
import type { Services } from '../../services.ts';
import { type Answer, post, type Routes, refuse, toReply } from '../route.ts';

type Messages = Pick<Services['messages'], 'deleteMessage'>;

export async function deleteMessage(messages: Messages, userId: string, fields: Fields): Promise<Answer> {
  const [msgId, peer, roomId] = [asText(fields.msgId), asText(fields.peer), asText(fields.roomId)];
  const { post, ...deleted } = await messages.deleteMessage(userId, { msgId, peer, roomId });
  if (post) return toReply(post);
  const isDone = deleted.affected > 0 || deleted.forwarded;
  return isDone ? { ok: true, msgId, ...deleted } : refuse(404, NO_MESSAGE);
}

export const deleteMessageRoutes: Routes = ({ messages }) => [
  post('messages/delete', 'user', async ({ userId, body }) => {
    const fields = await body();
    if (!asText(fields.msgId)) return refuse(400, 'Нужен msgId');
    return deleteMessage(messages, userId, fields);
  }),
];
