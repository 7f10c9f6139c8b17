/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { commentReading } from './comments/read.ts';
import { commentWriting } from './comments/write.ts';
import { roomFanOut } from './fanout.ts';
import { livePosts } from './journal/live.ts';
import { postOpening } from './journal/open.ts';
import { journalPages } from './journal/pages.ts';
import { channelPosting } from './journal/post.ts';
import { journalReactions } from './journal/reactions.ts';
import { channelKeys } from './keys/channel-keys.ts';
import { channelRotation } from './keys/channel-rotation.ts';
import { keyStore } from './keys/key-store.ts';
import { keyOrigin } from './keys/origin.ts';
import { keyWraps } from './keys/wraps.ts';
import { roomLinks } from './links.ts';
import { groupLock } from './lock.ts';
import { membership } from './membership.ts';
import { roomRequests } from './requests.ts';
import { sectionHealing } from './sections/healing.ts';
import { sectionKeys } from './sections/keys.ts';
import { sectionManaging } from './sections/manage.ts';
import { sectionMoving } from './sections/moving.ts';
import { sectionNames } from './sections/names.ts';
import { sectionPosting } from './sections/posting.ts';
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
  const opening = postOpening(c);
  const sections = sectionKeys(c);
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
    ...channelPosting(c),
    ...opening.members,
    ...journalPages(c),
    ...livePosts(c),
    ...journalReactions(c),
    ...commentWriting(c),
    ...commentReading(c),
    ...sectionPosting(c),
    ...sections.members,
    ...sectionHealing(c),
    ...sectionNames(c),
    ...sectionManaging(c),
    ...sectionMoving(c),
    ...groupLock(c),
    rooms: {
      keys,
      ...wrapping.wraps,
      ...keyOrigin(c, keys),
      ...loading.seen,
      ...sharedKey.sending,
      ...opening.keys,
      ...sections.grants,
    },
  };
}

export const roomsFeatures = [rooms] as const;
