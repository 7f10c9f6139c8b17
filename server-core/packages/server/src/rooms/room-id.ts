/** Room ids and the links into private rooms: "!", 16 hex digits, ":", the home domain, and in a link "~" and a token. */
import { randomHex, textEqual } from '@tarvesk/crypto/bytes';
import type { RoomRecord } from './types.ts';

const LINK = /^([^~]+)~([0-9a-f]{16,64})$/;

export const newRoomId = (domain: string): string => `!${randomHex(8)}:${domain}`;

export const newJoinToken = (): string => randomHex(12);

export function splitJoin(text: unknown): { roomId: string; joinToken: string | null } {
  const whole = typeof text === 'string' ? text : '';
  const [, roomId, joinToken] = LINK.exec(whole) ?? [];
  return roomId && joinToken ? { roomId, joinToken } : { roomId: whole, joinToken: null };
}

/** Whether a stranger may enter without an invitation: the room is public, or the link has the right token. */
export const isOpenTo = ({ privacy, joinSecret }: RoomRecord, joinToken: string | null): boolean =>
  privacy === 'public' || (joinSecret !== undefined && textEqual(joinToken ?? '', joinSecret));
