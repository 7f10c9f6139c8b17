/** What hosts call for groups and channels, and what other areas use of them. */

import type { CommentReadingMembers } from './comments/read.ts';
import type { CommentWritingMembers } from './comments/write.ts';
import type { RoomFanOutMembers } from './fanout.ts';
import type { LivePostMembers } from './journal/live.ts';
import type { PostKeys, PostOpeningMembers } from './journal/open.ts';
import type { JournalPageMembers } from './journal/pages.ts';
import type { ChannelPostMembers } from './journal/post.ts';
import type { ReactionMembers } from './journal/reactions.ts';
import type { ChannelKeyMembers, SeenViews } from './keys/channel-keys.ts';
import type { ChannelRotationMembers } from './keys/channel-rotation.ts';
import type { KeyStore } from './keys/key-store.ts';
import type { KeyOrigin } from './keys/origin.ts';
import type { KeyWraps, WrapMembers } from './keys/wraps.ts';
import type { RoomLinkMembers } from './links.ts';
import type { LockMembers } from './lock.ts';
import type { MembershipMembers } from './membership.ts';
import type { RoomRequests } from './requests.ts';
import type { SectionHealingMembers } from './sections/healing.ts';
import type { SectionGrants, SectionKeyMembers } from './sections/keys.ts';
import type { SectionManagingMembers } from './sections/manage.ts';
import type { SectionMovingMembers } from './sections/moving.ts';
import type { SectionNameMembers } from './sections/names.ts';
import type { SectionPostingMembers } from './sections/posting.ts';
import type { RoomSendMembers } from './send.ts';
import type { AuthorKeyMembers } from './shared-key/author-key.ts';
import type { HealingMembers } from './shared-key/healing.ts';
import type { IssuingMembers } from './shared-key/issuing.ts';
import type { OwnDeviceMembers } from './shared-key/own-devices.ts';
import type { SharedKeySending, SharedKeySendingMembers } from './shared-key/sending.ts';

export interface RoomMembers
  extends RoomRequests,
    MembershipMembers,
    RoomLinkMembers,
    RoomSendMembers,
    RoomFanOutMembers,
    WrapMembers,
    ChannelKeyMembers,
    ChannelRotationMembers,
    AuthorKeyMembers,
    SharedKeySendingMembers,
    IssuingMembers,
    HealingMembers,
    OwnDeviceMembers,
    ChannelPostMembers,
    PostOpeningMembers,
    JournalPageMembers,
    LivePostMembers,
    ReactionMembers,
    CommentWritingMembers,
    CommentReadingMembers,
    SectionPostingMembers,
    SectionKeyMembers,
    SectionHealingMembers,
    SectionNameMembers,
    SectionManagingMembers,
    SectionMovingMembers,
    LockMembers {}

export interface Rooms extends KeyWraps, KeyOrigin, SeenViews, SharedKeySending, PostKeys, SectionGrants {
  readonly keys: KeyStore;
}
