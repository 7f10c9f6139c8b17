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
  /**
   * The digital legacy hears of every ended account. Otherwise trustees would wait for an owner who has left, and
   * owners would rely on a trustee who has left.
   */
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
  /** The user who has inherited the room. */
  | { readonly owner: string }
  /** The user has left a room of another server. */
  | { readonly left: true }
  | { readonly error: string }
);

export type EndResult =
  | { readonly ok: true; readonly already: true }
  | {
      readonly ok: true;
      readonly userId: string;
      /** When the account ended. */
      readonly at: number;
      readonly rooms: readonly RoomOutcome[];
    }
  /** The user took the request back while rooms were being handed on. */
  | { readonly ok: false; readonly cancelled: true };

export interface LeavePlan {
  /** Who should inherit a room that the user owns. */
  wish(roomId: string): string | undefined;
  /** The heir also inherits rooms of this server in which he doesn't take part yet. */
  readonly mayJoin?: boolean;
  /** The user stays in his rooms. Those that nobody can inherit remain his. */
  readonly stays?: boolean;
}
