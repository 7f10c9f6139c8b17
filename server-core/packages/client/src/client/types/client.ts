/** The one client object: its fields and the members of every feature folder. Types only. */
import type { AdminMembers } from '../account/admin.ts';
import type { PrivacyMembers } from '../account/privacy.ts';
import type { ProfileMembers } from '../account/profile.ts';
import type { AccountMembers } from '../account/types.ts';
import type { VerificationMembers } from '../account/verification.ts';
import type { AccountEndMembers } from '../account-end/types.ts';
import type { CallMembers, Calls } from '../calls/types.ts';
import type { ArchiveMembers } from '../chats/archive.ts';
import type { AutoDeleteMembers } from '../chats/auto-delete.ts';
import type { BackgroundMembers } from '../chats/backgrounds.ts';
import type { DeliveryReportMembers } from '../chats/delivery-progress.ts';
import type { LinkCardMembers } from '../chats/link-cards.ts';
import type { ScheduledMembers } from '../chats/scheduled.ts';
import type { TimeLockMembers } from '../chats/time-lock.ts';
import type { ChatsMembers } from '../chats/types.ts';
import type { Commits } from '../delivery/commit.ts';
import type { DeletedMessages } from '../delivery/deleted.ts';
import type { PositionFields, ReadingPosition } from '../delivery/reading-position.ts';
import type { DeliveryMembers } from '../delivery/types.ts';
import type { DevicesMembers } from '../devices/types.ts';
import type { Drive, DriveMembers } from '../drive/types.ts';
import type { EpochMembers } from '../epoch/types.ts';
import type { MissingKeys } from '../epoch/waiting.ts';
import type { GiftMembers } from '../gifts/types.ts';
import type { InboundMembers } from '../inbound/types.ts';
import type { MediaPresenceMembers } from '../media/presence.ts';
import type { Media, MediaMembers } from '../media/types.ts';
import type { EditingMembers } from '../messages/editing.ts';
import type { MarkingMembers } from '../messages/marking.ts';
import type { ResendingMembers } from '../messages/resending.ts';
import type { Stamps } from '../messages/stamps.ts';
import type { MessagesMembers } from '../messages/types.ts';
import type { Outbox } from '../net/outbox.ts';
import type { NetMembers } from '../net/types.ts';
import type { ErasingMembers } from '../purge/erasing.ts';
import type { LeftoverMembers } from '../purge/leftovers.ts';
import type { PurgeMarkMembers } from '../purge/marks.ts';
import type { RealtimeMembers } from '../realtime/types.ts';
import type { RepairMembers } from '../repair/types.ts';
import type { RoomMembers, Rooms } from '../rooms/types.ts';
import type { ServerMembers } from '../server/types.ts';
import type { SiteSignInMembers } from '../site-sign-in/site-sign-in.ts';
import type { StateMembers } from '../state/types.ts';
import type { SyncMembers } from '../sync/types.ts';
import type { VpnMembers } from '../vpn/types.ts';
import type { WalletMembers } from '../wallet/types.ts';
import type { ClientFields, ClientGetters } from './fields.ts';

/** What areas offer each other: one object for each. Hosts don't see them. */
export interface Areas {
  readonly commits: Commits;
  readonly deleted: DeletedMessages;
  readonly missingKeys: MissingKeys;
  readonly outbox: Outbox;
  readonly position: ReadingPosition;
  readonly media: Media;
  readonly rooms: Rooms;
  readonly calls: Calls;
  readonly drive: Drive;
  readonly stamps: Stamps;
}

export interface Client
  extends ClientFields,
    ClientGetters,
    Areas,
    PositionFields,
    StateMembers,
    NetMembers,
    ServerMembers,
    AccountMembers,
    AdminMembers,
    PrivacyMembers,
    ProfileMembers,
    VerificationMembers,
    DevicesMembers,
    EpochMembers,
    SyncMembers,
    MessagesMembers,
    ChatsMembers,
    InboundMembers,
    RepairMembers,
    DeliveryMembers,
    RealtimeMembers,
    MediaMembers,
    RoomMembers,
    CallMembers,
    WalletMembers,
    GiftMembers,
    VpnMembers,
    SiteSignInMembers,
    AccountEndMembers,
    AutoDeleteMembers,
    ArchiveMembers,
    BackgroundMembers,
    DeliveryReportMembers,
    LinkCardMembers,
    ScheduledMembers,
    TimeLockMembers,
    MediaPresenceMembers,
    EditingMembers,
    MarkingMembers,
    ResendingMembers,
    PurgeMarkMembers,
    ErasingMembers,
    LeftoverMembers,
    DriveMembers {}

/** Gets the client, returns its own members. Reaches other features through the client at call time only. */
export type Feature = (client: Client) => Partial<Client>;
