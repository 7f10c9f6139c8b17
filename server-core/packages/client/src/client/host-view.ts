/** The client as host apps see it, without the members that features have for each other. */
import type { PositionFields } from './delivery/storing/reading-position.ts';
import { TarveskClient as WholeClient } from './index.ts';
import type { Areas, Client } from './types/client.ts';
import type { ClientFields } from './types/fields.ts';
import type { ClientOptions } from './types/host.ts';
import type { ClientState } from './types/state.ts';

export { displayRoomName, looksLikeRoomId } from '../room-rights/index.ts';
export type { Presence, Profile, StoredChat } from './account/profile.ts';
export type { AccountBackupFile, AccountSecret, LoginReply } from './account/types.ts';
export type { StartedCall } from './calls/types.ts';
export type { HistoryPage, HistoryPageQuery, HistoryRow } from './chats/types.ts';
export { parseJoinLink } from './links.ts';
export type { AttachmentOptions, AttachmentSent } from './media/types.ts';
export type { SendResult } from './messages/types.ts';
export type { FoundGroup } from './rooms/requests.ts';
export type { RoomView } from './rooms/room-view.ts';
export type { RoomSendResult } from './rooms/send.ts';
export type { LoginRequest } from './site-sign-in/login-request.ts';
export type { CallSignal, ClientEvent, EventKind, EventOf, SentCopy } from './types/events.ts';
export type { ClientOptions, DeviceInfo, EventSink, PersistHook } from './types/host.ts';
export type { AttachmentRecord, Gift, LinkPreviewCard, ReplyRef } from './types/inner.ts';
export type { ClientState } from './types/state.ts';

/** The fields that host apps may use. All others hold keys and positions. */
type HostField =
  | 'name'
  | 'userId'
  | 'homeBase'
  | 'serverChoice'
  | 'clusterNodes'
  | 'bankBase'
  | 'token'
  | 'isAdmin'
  | 'deviceId'
  | 'deviceInfo'
  | 'persistHook'
  | 'onLog'
  | 'onAuthLost'
  | 'relayPsk'
  | 'coverName'
  | 'traffic'
  | 'blobDecrypt'
  | 'blobDecryptV2'
  | 'commitDelayMs'
  | 'commitMinIntervalMs';
type InnerField = Exclude<keyof ClientFields | keyof PositionFields, HostField>;

export interface TarveskClient extends Omit<Client, `_${string}` | keyof Areas | InnerField | 'init'> {
  init(): Promise<TarveskClient>;
}

interface TarveskClientClass extends Omit<typeof WholeClient, `_${string}` | 'prototype' | 'fromState'> {
  new (options: ClientOptions): TarveskClient;
  fromState(state: ClientState): TarveskClient;
}

export const TarveskClient: TarveskClientClass = WholeClient;
