/** Invite links: what they lead to, and joining by them. */

import { displayRoomName, looksLikeRoomId } from '../../room-rights/index.ts';
import { parseJoinLink } from '../links.ts';
import type { Client } from '../types/client.ts';
import type { RoomView } from './room-view.ts';

export interface RoomCard {
  readonly id: string;
  readonly type: string;
  readonly name: string;
  readonly description?: string;
  readonly members?: number;
  readonly privacy?: string;
}

export interface RoomLinkMembers {
  /** What an invite link leads to. Null when neither the homeserver nor the link tells anything about the room. */
  previewByLink(link: string): Promise<RoomCard | null>;
  joinByLink(link: string): Promise<RoomView>;
}

export const roomLinks = (c: Client): RoomLinkMembers => ({
  async previewByLink(link) {
    const { roomId, name } = parseJoinLink(link);
    const room = await c.getRoom(roomId).catch(() => null);
    if (!room) return name ? { id: roomId, name, type: 'group' } : null;
    const { id, type = 'group', description, subscribers, members, memberCount, privacy } = room;
    return {
      id,
      type,
      name: displayRoomName(room),
      description: typeof description === 'string' ? description : '',
      // Older homeservers give the lists of members instead of their number.
      members: memberCount ?? (type === 'channel' ? subscribers : members)?.length ?? 0,
      privacy,
    };
  },

  async joinByLink(link) {
    const { roomId } = parseJoinLink(link);
    const room = await c.join(roomId);
    return looksLikeRoomId(room.name) ? { ...room, name: displayRoomName(room) } : room;
  },
});
