/** How an account ends, and what becomes of its rooms. */
import type { RoomOpResult } from '../room-ops/index.ts';
import type { Services } from '../services.ts';

export interface AccountEndNeeds
  extends Pick<
    Services,
    | 'cfg'
    | 'federation'
    | 'store'
    | 'storage'
    | 'rules'
    | 'live'
    | 'pushWake'
    | 'delivery'
    | 'now'
    | 'isEnding'
    | 'log'
  > {
  /** Trustees would wait for ever for an owner who has left otherwise, and owners rely on a trustee who has left. */
  readonly legacy: {
    configure(owner: string, sent: { off: true }): object;
    answer(trustee: string, sent: { owner: string; action: 'decline' }): Promise<unknown>;
  };
  readonly rooms: {
    isRoomLocal(roomId: string): boolean;
    clientRoomOp(op: string, me: string, params: object): Promise<RoomOpResult>;
  };
}

export type RoomOutcome = { readonly roomId: string } & (
  | { readonly deleted: true }
  /** Who inherited it. */
  | { readonly owner: string }
  /** A room of another server. */
  | { readonly left: true }
  | { readonly error: string }
);

export type EndResult =
  | { readonly ok: true; readonly already: true }
  | {
      readonly ok: true;
      readonly userId: string;
      /** When the account's data goes: ahead, if an administrator's login was new. */
      readonly at: number;
      readonly rooms: readonly RoomOutcome[];
    }
  /** The user took the request back while rooms were being handed on. */
  | { readonly ok: false; readonly cancelled: true };

export interface LeavePlan {
  /** Who should inherit a room that the user owns. */
  wish(roomId: string): string | undefined;
  /** The wished heir need not take part in the room yet; for rooms of this server. */
  readonly mayJoin?: boolean;
  /** The user goes on taking part, and owning what nobody can inherit. */
  readonly stays?: boolean;
}
