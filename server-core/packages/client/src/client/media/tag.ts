/** Tells the homeserver in which chat a file is sent: by that it copies the file ahead, and deletes it with the chat. */
import { AppError } from '@tarvesk/basics';
import { CLIENT, homeOf, numberOr } from '@tarvesk/wire';
import { statusOf } from '../net/request-error.ts';
import { type RoomView, recipientsOf } from '../rooms/room-view.ts';
import type { Client } from '../types/client.ts';
import type { MediaGroup } from './types.ts';

const DEFAULT_DRIVE_DAYS = 7;

/** The fields of an upload that name the file's chat. */
export const mediaTagBody = (group: MediaGroup | null | undefined): object => ({ ...group });

/** The tag of a file in a direct chat. In Favourites the user is his own peer. */
export const dmTag = (peerId: string, msgId?: string): MediaGroup => ({ peer: peerId, msgId });

export function roomTag(room: RoomView, me: string, msgId?: string): MediaGroup {
  if (room.type === 'channel')
    throw new AppError('Вложения в каналах — в следующем обновлении', { code: 'bad-request' });
  return uncheckedRoomTag(room, me, msgId);
}

export const uncheckedRoomTag = (room: RoomView, me: string, msgId?: string): MediaGroup => ({
  roomId: room.id,
  dd: numberOr(room.mediaDriveDays, 0) || DEFAULT_DRIVE_DAYS,
  homes: [...new Set(recipientsOf(room, me).map(homeOf))],
  msgId,
});

/** Names the chat of files that were uploaded before their message was written. */
export async function tagUploaded(
  c: Client,
  mediaIds: readonly (string | undefined)[],
  group: MediaGroup | null,
): Promise<void> {
  const ids = mediaIds.filter(Boolean);
  if (!group || ids.length === 0) return;
  const request = { path: `${CLIENT}media/tag`, body: { mediaIds: ids, ...group } };
  try {
    await c._post(request.path, request.body);
  } catch (error) {
    if (c.net.mayPassLater(error)) await c.net.outbox.add(request);
    // Older homeservers can't add a chat to a file. It keeps the one from its upload.
    else if (statusOf(error) !== 404) throw error;
  }
}
