/** How an account ends, and what becomes of its rooms. */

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
      readonly at: number;
      readonly rooms: readonly RoomOutcome[];
    }
  /** The user took the request back while rooms were being handed on. */
  | { readonly ok: false; readonly cancelled: true };

interface DeletionState {
  readonly deleteAt: number | null;
  readonly requestedAt: number | null;
  readonly graceMs: number;
}

interface DeletionAccepted {
  readonly deleteAt: number;
  readonly graceMs: number;
  /** What is lost with the account, or stays behind. */
  readonly warnings: readonly ({ code: 'wallet'; balance: number } | { code: 'cfg-admin' })[];
}

export interface AccountDeletion {
  status(userId: string): DeletionState;
  /** Callers have checked the user's credential. A new request replaces an earlier one. */
  request(userId: string, plan: { rooms?: unknown; remoteRooms?: unknown }): DeletionAccepted;
  /** Whether a request was pending. */
  cancel(userId: string): boolean;
  /** An administrator removes a user at once. */
  deleteNow(userId: unknown, admin: string): Promise<EndResult & { readonly cfgAdmin?: true }>;
  /** Deletes the accounts whose time has come, and ends what a crash interrupted. */
  runAccountDeletions(): Promise<void>;
}

export interface LeavePlan {
  /** Who should inherit a room that the user owns. */
  wish(roomId: string): string | undefined;
  /** The wished heir need not take part in the room yet; for rooms of this server. */
  readonly mayJoin?: boolean;
  /** The user goes on taking part, and owning what nobody can inherit. */
  readonly stays?: boolean;
}

export interface RoomHandover {
  /** Hands on and leaves the rooms of this server; one that nobody can inherit is deleted. */
  leaveLocal(userId: string, plan: LeavePlan): Promise<RoomOutcome[]>;
  /** The same for rooms of other servers, which are never deleted. */
  leaveRemote(userId: string, roomIds: readonly string[], plan: LeavePlan): Promise<RoomOutcome[]>;
}
