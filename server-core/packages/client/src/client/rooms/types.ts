/** What hosts call for groups and channels, and what other areas use of them. */

import type { RoomFanOutMembers } from './fanout.ts';
import type { ChannelKeyMembers, SeenViews } from './keys/channel-keys.ts';
import type { ChannelRotationMembers } from './keys/channel-rotation.ts';
import type { KeyStore } from './keys/key-store.ts';
import type { KeyOrigin } from './keys/origin.ts';
import type { KeyWraps, WrapMembers } from './keys/wraps.ts';
import type { RoomLinkMembers } from './links.ts';
import type { MembershipMembers } from './membership.ts';
import type { RoomRequests } from './requests.ts';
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
    OwnDeviceMembers {}

export interface Rooms extends KeyWraps, KeyOrigin, SeenViews, SharedKeySending {
  readonly keys: KeyStore;
}
