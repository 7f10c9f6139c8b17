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
import { handingOut } from './keys/hand-out.ts';
import { keyStore } from './keys/key-store.ts';
import { keyOrigin } from './keys/origin.ts';
import { keyWraps } from './keys/wraps.ts';
import { roomLinks } from './links.ts';
import { groupLock } from './lock.ts';
import { membership } from './membership.ts';
import { owedMessages } from './owed.ts';
import { roomRequests } from './requests.ts';
import { sectionHealing } from './sections/healing.ts';
import { sectionKeys } from './sections/keys.ts';
import { sectionManaging } from './sections/manage.ts';
import { sectionMoving } from './sections/moving.ts';
import { sectionNames } from './sections/names.ts';
import { sectionPosting } from './sections/posting.ts';
import { roomSending } from './send.ts';
import { authorKeys } from './shared-key/author-key.ts';
import { groupKey } from './shared-key/group-key.ts';
import { ownDeviceKeys } from './shared-key/own-devices.ts';
import { sharedKeySending } from './shared-key/sending.ts';
import type { RoomMembers, Rooms } from './types.ts';

function rooms(c: Client): RoomMembers & { rooms: Rooms } {
  const keyLoads = channelKeys(c);
  const handOut = handingOut(c);
  const sharedKey = sharedKeySending(c);
  const sends = roomSending(c);
  const pages = journalPages(c);
  const comments = commentReading(c);
  const sections = sectionKeys(c);
  const sectionHeals = sectionHealing(c);
  const sectionChoice = sectionPosting(c);
  const names = sectionNames(c);
  return {
    ...roomRequests(c),
    ...membership(c),
    ...roomLinks(c),
    ...groupLock(c),
    ...sends,
    ...keyLoads,
    ...handOut,
    ...channelRotation(c),
    ...sharedKey,
    ...groupKey(c),
    ...channelPosting(c),
    ...pages,
    ...journalReactions(c),
    ...comments,
    ...commentWriting(c),
    ...sections,
    ...sectionHeals,
    ...sectionChoice,
    ...names,
    ...sectionManaging(c),
    ...sectionMoving(c),
    rooms: {
      keys: keyStore(c),
      ...keyWraps(c),
      ...keyOrigin(c),
      ...keyLoads.rooms,
      ...handOut.rooms,
      ...authorKeys(c),
      ...ownDeviceKeys(c),
      ...sharedKey.rooms,
      ...roomFanOut(c),
      ...owedMessages(c),
      ...sends.rooms,
      ...livePosts(c),
      ...postOpening(c),
      ...pages.rooms,
      ...comments.rooms,
      ...sections.rooms,
      ...sectionHeals.rooms,
      ...sectionChoice.rooms,
      ...names.rooms,
    },
  };
}

export const roomsFeatures = [rooms] as const;
