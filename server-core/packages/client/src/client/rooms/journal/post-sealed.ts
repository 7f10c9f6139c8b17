/** Posts texts into rooms whose readers share a key: signed by the author, sealed once for all readers. */
import { AppError } from '@tarvesk/basics';
import { type Fields, nonEmpty, textOr } from '@tarvesk/wire';
import { boundTo } from '../../inbound/binding.ts';
import { codeOf, RequestError, statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import { secKeyRoom } from '../keys/circle.ts';
import { isClosedSection, type RoomView } from '../room-view.ts';

const RETRIES = 2;
const NEW_POST = 'channel/post';

interface SealedText {
  /** The path of the request below `rooms/`, and the fields that the homeserver reads. */
  readonly path: typeof NEW_POST | 'edit' | 'comments/post' | 'comments/edit';
  readonly body: Fields;
  readonly inner: object;
  /** The section of the text; null: the main chat; absent: the host doesn't say. */
  readonly sec: string | null | undefined;
  /** The post that a comment stands on; empty for a post. It is signed, so that a comment is shown nowhere else. */
  readonly thread: string;
}

/**
 * Finds the section of a text that is changed or commented on, if the host doesn't name it. Sealed for the main chat, the new text
 * could be read by everybody in the room.
 */
async function placeOf(c: Client, room: RoomView, { path, body, sec, thread }: SealedText) {
  const hasClosed = c.rooms.keys.names().some((name) => name.startsWith(secKeyRoom(room.id, '')));
  if (sec || path === NEW_POST || !hasClosed) return sec || null;
  const lies = await c.rooms.keySectionOf(room.id, thread || textOr(body.msgId, ''));
  if (lies === undefined) throw new AppError('Сообщение не найдено', { code: 'not-found' });
  return lies;
}

/**
 * Seals a text for the room as it is now, and again if a key or section has changed meanwhile. If the text was moved from the main
 * chat, the homeserver's refusal names its new section.
 */
export async function postSealed(c: Client, room: RoomView, text: SealedText): Promise<Fields> {
  const { path, body, inner, thread } = text;
  const object = boundTo(inner, { thread });
  let view = room;
  let sec = await placeOf(c, room, text);
  for (let retries = 0; ; retries++) {
    try {
      if (sec && path === NEW_POST) c.rooms.assertMayPost(view, sec);
      const { sk, ...key } = await c.rooms.contentKey(view, sec);
      const sealed = await c.rooms.sealSigned(room.id, key, object);
      const place = sec && { sec, sk };
      return await c.rooms.post(path, { roomId: room.id, ...body, ...sealed, ...place });
    } catch (error) {
      // The code "conflict" says that the id of the text is taken: another key wouldn't help.
      const isOtherKey = statusOf(error) === 409 && codeOf(error) !== 'conflict';
      if (!isOtherKey || retries === RETRIES) throw error;
      view = await c.getRoom(room.id);
      const told = error instanceof RequestError && path !== NEW_POST ? error.sec : undefined;
      if (told === undefined || told === sec) continue;
      // The user wrote for the readers of a closed section, and the text has been moved out of it. The host has to ask
      // the user.
      if (isClosedSection(view, sec)) throw error;
      sec = nonEmpty(told);
    }
  }
}

/** Posts a new message into the room's journal. */
export async function postMessage(
  c: Client,
  room: RoomView,
  inner: { readonly msgId?: string; readonly sec?: string | null },
): Promise<void> {
  const text = { path: NEW_POST, body: { msgId: inner.msgId }, inner, sec: inner.sec, thread: '' } as const;
  const { rseq } = await postSealed(c, room, text);
  c.rooms.noteOwn(room.id, { msgId: inner.msgId, rseq });
}
