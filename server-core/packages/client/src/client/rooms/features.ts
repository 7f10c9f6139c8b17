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
  const pages = journalPages(c);
  const names = sectionNames(c);
  const sectionChoice = sectionPosting(c);
  const sectionHeals = sectionHealing(c);
  const requests = roomRequests(c);
  const sending = roomSending(c);
  const comments = commentWriting(c);
  const commentPages = commentReading(c);
  const rotation = channelRotation(c);
  const issues = issuing(c);
  const keys = keyStore(c);
  return {
    ...requests,
    ...membership(c),
    ...roomLinks(c),
    ...sending,
    ...loading.members,
    ...rotation,
    ...sharedKey.members,
    ...issues,
    ...healing(c),
    ...channelPosting(c),
    ...pages,
    ...journalReactions(c),
    ...comments,
    ...commentPages,
    ...sectionChoice,
    ...sections.members,
    ...sectionHeals,
    ...names,
    ...sectionManaging(c),
    ...sectionMoving(c),
    ...groupLock(c),
    rooms: {
      keys,
      ...roomFanOut(c),
      ...livePosts(c),
      ...pages.rooms,
      ...names.rooms,
      ...sectionChoice.rooms,
      ...sectionHeals.rooms,
      ...requests.rooms,
      ...sending.rooms,
      ...comments.rooms,
      ...commentPages.rooms,
      ...rotation.rooms,
      ...authorKeys(c),
      ...ownDeviceKeys(c),
      ...issues.rooms,
      ...wrapping.wraps,
      ...keyOrigin(c, keys),
      ...loading.shared,
      ...sharedKey.sending,
      ...opening,
      ...sections.keys,
    },
  };
}

export const roomsFeatures = [rooms] as const;
