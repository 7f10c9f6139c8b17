/** The one client object: its fields and the members of every feature folder. Types only. */
import type { AdminMembers } from '../account/admin.ts';
import type { PrivacyMembers } from '../account/privacy.ts';
import type { ProfileMembers } from '../account/profile.ts';
import type { Account, AccountMembers } from '../account/types.ts';
import type { VerificationMembers } from '../account/verification.ts';
import type { AccountEndMembers } from '../account-end/types.ts';
import type { CallMembers, Calls } from '../calls/types.ts';
import type { ArchiveMembers } from '../chats/archive.ts';
import type { AutoDeleteMembers, Chats } from '../chats/auto-delete.ts';
import type { BackgroundMembers } from '../chats/backgrounds.ts';
import type { DeliveryReportMembers } from '../chats/delivery-progress.ts';
import type { LinkCardMembers } from '../chats/link-cards.ts';
import type { ScheduledMembers } from '../chats/scheduled.ts';
import type { TimeLockMembers } from '../chats/time-lock.ts';
import type { ChatsMembers } from '../chats/types.ts';
import type { GapFields } from '../delivery/inbox/gaps.ts';
import type { PositionFields } from '../delivery/storing/reading-position.ts';
import type { Delivery, DeliveryMembers } from '../delivery/types.ts';
import type { Devices, DevicesMembers } from '../devices/types.ts';
import type { Drive, DriveMembers } from '../drive/types.ts';
import type { Duties } from '../duties.ts';
import type { EpochKeys } from '../epoch/types.ts';
import type { GiftMembers } from '../gifts/types.ts';
import type { Inbound } from '../inbound/types.ts';
import type { MediaPresenceMembers } from '../media/presence.ts';
import type { Media, MediaMembers } from '../media/types.ts';
import type { EditingMembers } from '../messages/editing.ts';
import type { MarkingMembers } from '../messages/marking.ts';
import type { ResendingMembers } from '../messages/resending.ts';
import type { Messages, MessagesMembers } from '../messages/types.ts';
import type { Net, NetMembers } from '../net/types.ts';
import type { ErasingMembers } from '../purge/erasing.ts';
import type { LeftoverMembers } from '../purge/leftovers.ts';
import type { PurgeMarkMembers, PurgeMarks } from '../purge/marks.ts';
import type { LiveLink, RealtimeMembers } from '../realtime/types.ts';
import type { RepairMembers, SessionRepair } from '../repair/types.ts';
import type { RoomMembers, Rooms } from '../rooms/types.ts';
import type { ServerChoice, ServerMembers } from '../server/types.ts';
import type { SiteSignInMembers } from '../site-sign-in/site-sign-in.ts';
import type { SeenEnvelopes, StateMembers } from '../state/types.ts';
import type { OwnDeviceSync, SyncMembers } from '../sync/types.ts';
import type { VpnMembers } from '../vpn/types.ts';
import type { Bank, WalletMembers } from '../wallet/types.ts';
import type { ClientFields, ClientGetters } from './fields.ts';

/** One object for each area, with what it offers to the other areas. Host apps don't see them. */
export interface Areas {
  /**
   * `readonly` only stops code from putting another object in this place. The area's own state can
   * still change, and all who hold the client share it. The type comes from `auto-delete.ts`,
   * while `ChatsMembers` comes from the folder's `types.ts`.
   */
  readonly chats: Chats;
  /**
   * Has no interface of members in the list that `Client` extends, and neither have `inbound` and
   * `epoch`: what they offer is reached through the area object.
   */
  readonly duties: Duties;
  readonly purge: PurgeMarks;
  /**
   * The wallet's side for other areas. Its name differs from that of its folder, whose other
   * interface, `WalletMembers`, goes straight onto the client.
   */
  readonly bank: Bank;
  readonly net: Net;
  readonly server: ServerChoice;
  readonly account: Account;
  readonly envelopes: SeenEnvelopes;
  readonly delivery: Delivery;
  readonly messages: Messages;
  /**
   * Shows how the two levels differ: `client.sync.broadcast(...)` is for other areas, while
   * `client.syncDraft(...)` comes from `SyncMembers` and is for hosts. A new member belongs in one
   * or the other, depending on who calls it.
   */
  readonly sync: OwnDeviceSync;
  readonly devices: Devices;
  readonly link: LiveLink;
  readonly inbound: Inbound;
  readonly repair: SessionRepair;
  readonly epoch: EpochKeys;
  readonly media: Media;
  readonly rooms: Rooms;
  readonly calls: Calls;
  /**
   * The `DriveMembers` that `Client` extends come from `../drive/types.ts`. `api-neighbours.ts`
   * declares another interface of that name, whose members are all optional by the time they are
   * exported.
   */
  readonly drive: Drive;
}

/**
 * All members share one flat set of names. If two of these interfaces declare a name with types
 * that don't match, the compiler rejects this declaration; if the types are identical, it says
 * nothing, so look for a name before adding it. A `Feature` returns a `Partial<Client>`, so the
 * compiler doesn't notice either when no feature supplies a declared member: the call then fails
 * only at run time. A new area needs its entry in `Areas`, and its members, if it has some for
 * hosts, need a place in this list.
 */
export interface Client
  extends ClientFields,
    ClientGetters,
    Areas,
    PositionFields,
    GapFields,
    StateMembers,
    NetMembers,
    ServerMembers,
    AccountMembers,
    AdminMembers,
    PrivacyMembers,
    ProfileMembers,
    VerificationMembers,
    DevicesMembers,
    SyncMembers,
    MessagesMembers,
    ChatsMembers,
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

/** A feature gets the client and returns its own members. These use other features only when they are called. */
export type Feature = (client: Client) => Partial<Client>;
