/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { channelKeys } from './keys/channel-keys.ts';
import { channelRotation } from './keys/channel-rotation.ts';
import { keyStore } from './keys/key-store.ts';
import { keyOrigin } from './keys/origin.ts';
import { keyWraps } from './keys/wraps.ts';
import { membership } from './membership.ts';
import { roomRequests } from './requests.ts';
import type { RoomMembers, Rooms } from './types.ts';

function rooms(c: Client): RoomMembers & { rooms: Rooms } {
  const wrapping = keyWraps(c);
  const loading = channelKeys(c);
  return {
    ...roomRequests(c),
    ...membership(c),
    ...wrapping.members,
    ...loading.members,
    ...channelRotation(c),
    rooms: { keys: keyStore(c), ...wrapping.wraps, ...keyOrigin(c), ...loading.seen },
  };
}

export const roomsFeatures = [rooms] as const;
