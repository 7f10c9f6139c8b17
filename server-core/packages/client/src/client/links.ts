/** Reads invite links to rooms. */
import { AppError } from '@tarvesk/basics';
import { looksLikeRoomId } from '../room-rights/index.ts';

function linkName(link: string): string | null {
  const raw = /[?&]n=([^&#]*)/.exec(link)?.[1];
  if (!raw) return null;
  try {
    const name = decodeURIComponent(raw.replaceAll('+', ' ')).trim().slice(0, 80);
    return name && !looksLikeRoomId(name) ? name : null;
  } catch {
    // A damaged name is left out: the link works without it.
    return null;
  }
}

/** The room id, without the token that a link into a private room has behind it. */
export const withoutToken = (roomId: string): string => roomId.split('~', 1)[0] ?? '';

export function parseJoinLink(link: string): { roomId: string; name: string | null } {
  const text = String(link);
  const raw = /[?&]join=([^&#]+)/.exec(text)?.[1] ?? /join[/#]([^?&#]+)/.exec(text)?.[1];
  const roomId = raw && decodeURIComponent(raw).trim();
  if (!roomId) throw new AppError('Некорректная ссылка-приглашение', { code: 'bad-request' });
  return { roomId, name: linkName(text) };
}
