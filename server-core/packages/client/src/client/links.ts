/** Room ids and invite links as a person meets them. */
import { AppError } from '@tarvesk/basics';

/** Such a text is an identifier and is never shown as a name. */
export const looksLikeRoomId = (value: unknown): boolean =>
  typeof value === 'string' && /^![0-9a-f]{8,}(:|$)/i.test(value.trim());

/** Tells a chat with a room from one with a user. */
export const isRoomId = (id: unknown): boolean =>
  typeof id === 'string' && id.startsWith('!') && id.includes(':');

/** The domain of a user's homeserver. */
export const homeOf = (userId: string): string => userId.slice(userId.indexOf(':') + 1);

export function displayRoomName(room: { name?: unknown; type?: unknown } | null | undefined): string {
  const name = typeof room?.name === 'string' ? room.name.trim() : '';
  if (name && !looksLikeRoomId(name)) return name;
  return room?.type === 'channel' ? 'Канал' : 'Группа';
}

function linkName(link: string): string | null {
  const raw = /[?&]n=([^&#]*)/.exec(link)?.[1];
  if (!raw) return null;
  try {
    const name = decodeURIComponent(raw.replaceAll('+', ' ')).trim().slice(0, 80);
    return name && !looksLikeRoomId(name) ? name : null;
  } catch {
    // The name is only a courtesy: a damaged one is left out.
    return null;
  }
}

export function parseJoinLink(link: string): { roomId: string; name: string | null } {
  const text = String(link);
  const raw = /[?&]join=([^&#]+)/.exec(text)?.[1] ?? /join[/#]([^?&#]+)/.exec(text)?.[1];
  const roomId = raw && decodeURIComponent(raw).trim();
  if (!roomId) throw new AppError('Некорректная ссылка-приглашение', { code: 'bad-request' });
  return { roomId, name: linkName(text) };
}
