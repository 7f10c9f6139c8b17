/** What the other components see of rooms. */
import type { Fields } from '@tarvesk/wire';
import type { AwayMembers } from './away-members.ts';
import type { RoomCatalogue } from './catalogue.ts';
import type { RoomOpResult } from './context.ts';
import type { RoomEvents } from './events.ts';
import type { RoomOpRequest } from './forward.ts';
import type { InviteGate } from './invite-gate.ts';
import type { RoomJudgement } from './judgement.ts';
import type { RoomRegistry } from './registry.ts';

export interface RoomDispatcher
  extends Pick<RoomEvents, 'notifyUsers' | 'broadcastRoomSettings' | 'eventsSettled'>,
    RoomRegistry,
    RoomCatalogue,
    InviteGate,
    AwayMembers,
    RoomJudgement {
  isRoomLocal(roomId: unknown): boolean;
  /** For a user of this server: runs the operation here, or on the room's home server. */
  clientRoomOp(op: string, me: string, params: Fields): Promise<RoomOpResult>;
  /** For anybody, on a room that lives here. */
  roomOp(op: string, me: string, params: Fields): Promise<RoomOpResult>;
  /** One attempt; 502 when the room's home server gives no answer. */
  federateRoomOp(roomId: string, request: RoomOpRequest): Promise<RoomOpResult>;
  /** Changes name, description, picture or background of a room that lives here. */
  changeProfile(me: string, params: Fields): Promise<RoomOpResult>;
  /** The delivery diagnostics of a room that lives here, for its owner and admins. */
  diagnose(me: string, roomId: string): Promise<RoomOpResult>;
}
