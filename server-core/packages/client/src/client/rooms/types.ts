/** What hosts call for groups and channels, and what other areas use of them. */
import type { ChannelKeyMembers, SeenViews } from './keys/channel-keys.ts';
import type { ChannelRotationMembers } from './keys/channel-rotation.ts';
import type { KeyStore } from './keys/key-store.ts';
import type { KeyOrigin } from './keys/origin.ts';
import type { KeyWraps, WrapMembers } from './keys/wraps.ts';
import type { MembershipMembers } from './membership.ts';
import type { RoomRequests } from './requests.ts';

export interface RoomMembers
  extends RoomRequests,
    MembershipMembers,
    WrapMembers,
    ChannelKeyMembers,
    ChannelRotationMembers {}

export interface Rooms extends KeyWraps, KeyOrigin, SeenViews {
  readonly keys: KeyStore;
}
