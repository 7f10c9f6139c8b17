/** The features of this folder. */
import { area } from '../area.ts';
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

const keys = (c: Client) => ({ keys: keyStore(c) });

export const roomsFeatures = [
  area('rooms', {
    open: [
      roomRequests,
      membership,
      roomLinks,
      groupLock,
      roomSending,
      channelKeys,
      handingOut,
      channelRotation,
      sharedKeySending,
      groupKey,
      channelPosting,
      journalPages,
      journalReactions,
      commentReading,
      commentWriting,
      sectionKeys,
      sectionHealing,
      sectionPosting,
      sectionNames,
      sectionManaging,
      sectionMoving,
    ],
    inner: [
      keys,
      keyWraps,
      keyOrigin,
      authorKeys,
      ownDeviceKeys,
      roomFanOut,
      owedMessages,
      livePosts,
      postOpening,
    ],
  }),
] as const;
