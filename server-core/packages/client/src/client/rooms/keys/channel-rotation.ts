/** What hosts call to hand out a channel's key. */
import { isManager } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';

export interface ResyncResult {
  readonly ok: boolean;
  readonly reason?: 'no-room' | 'not-channel' | 'no-rights';
  readonly rotated?: boolean;
  /** Without the own account. */
  readonly granted: number;
}

export interface ChannelRotationMembers {
  rotateChannel(roomId: string): Promise<{ epoch: number; granted: number }>;
  /** Gives the current key to everybody again, for those who missed it. */
  resyncChannelKeys(roomId: string): Promise<ResyncResult>;
}

export const channelRotation = (c: Client): ChannelRotationMembers => ({
  async rotateChannel(roomId) {
    const { epoch, ...rest } = await c.rooms.rotateKey(roomId, null);
    return { epoch, granted: 'granted' in rest ? rest.granted : 0 };
  },

  async resyncChannelKeys(roomId) {
    const room = await c.getRoom(roomId).catch(() => null);
    if (!room) return { ok: false, reason: 'no-room', granted: 0 };
    if (room.type !== 'channel') return { ok: false, reason: 'not-channel', granted: 0 };
    if (!isManager(room, c.userId)) return { ok: false, reason: 'no-rights', granted: 0 };

    await c.ensureChannelKeys(roomId);
    const rotated = !(await c.rooms.sendingKey(room));
    const { granted } = await (rotated
      ? c.rotateChannel(roomId)
      : c.rooms.giveKey(room, null, { all: true }));
    return { ok: true, rotated, granted };
  },
});
