/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { roomFanOut } from './fanout.ts';
import { channelKeys } from './keys/channel-keys.ts';
import { channelRotation } from './keys/channel-rotation.ts';
import { keyStore } from './keys/key-store.ts';
import { keyOrigin } from './keys/origin.ts';
import { keyWraps } from './keys/wraps.ts';
import { roomLinks } from './links.ts';
import { membership } from './membership.ts';
import { roomRequests } from './requests.ts';
import { roomSending } from './send.ts';
import { authorKeys } from './shared-key/author-key.ts';
import { healing } from './shared-key/healing.ts';
import { issuing } from './shared-key/issuing.ts';
import { ownDeviceKeys } from './shared-key/own-devices.ts';
import { sharedKeySending } from './shared-key/sending.ts';
import type { RoomMembers, Rooms } from './types.ts';

function rooms(c: Client): RoomMembers & { rooms: Rooms } {
  const wrapping = keyWraps(c);
  const loading = channelKeys(c);
  const sharedKey = sharedKeySending(c);
  const keys = keyStore(c);
  return {
    ...roomRequests(c),
    ...membership(c),
    ...roomLinks(c),
    ...roomSending(c),
    ...roomFanOut(c),
    ...wrapping.members,
    ...loading.members,
    ...channelRotation(c),
    ...authorKeys(c),
    ...sharedKey.members,
    ...issuing(c),
    ...healing(c),
    ...ownDeviceKeys(c),
    rooms: { keys, ...wrapping.wraps, ...keyOrigin(c, keys), ...loading.seen, ...sharedKey.sending },
  };
}

export const roomsFeatures = [rooms] as const;
