/** What every room operation gets and gives. */
import { type AnyCode, AppError } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import type { Intake } from '../accounts/intake.ts';
import type { DeliveredCounter, Delivery } from '../delivery/index.ts';
import type { Federation } from '../federation/index.ts';
import type { Notices } from '../notices/index.ts';
import type { Presence } from '../presence/index.ts';
import type { Live } from '../realtime/index.ts';
import type { RoomRecord, RoomView } from '../rooms/index.ts';
import type { Services } from '../services.ts';
import type { StorageManager } from '../storage/index.ts';
import type { RoomStore, Store } from '../store/index.ts';
import type { RoomEvents } from './events.ts';
import type { RoomFanout } from './fanout.ts';
import type { RoomRegistry } from './registry.ts';
import type { SlowMode } from './slow-mode.ts';

/** The answer of a room's home when it knows the room, but not the message. */
export const NO_MESSAGE = 'Сообщение не найдено';

/** An operation's reply. Routes send `data` with this status, and other homeservers pass both on. */
export interface RoomOpResult {
  readonly status: number;
  readonly data: object;
}

export interface RoomOpContext {
  /** A copy of the room. Changes to it count only once it is saved. */
  readonly room: RoomRecord;
  readonly me: string;
  /** Whether the caller is a participant or the owner. */
  readonly isPart: boolean;
  /** The parameters as the client sent them. Those of a user elsewhere come through his homeserver. */
  readonly params: Fields;
  /** The token from a link into a private room. */
  readonly joinToken: string | null;
  /**
   * Runs `effect` once the change is on the disk, and never when the operation is refused. For what can't be taken
   * back, such as events and invitations.
   */
  after(effect: () => unknown): void;
  /** Saves the room and tells its participants. Gives the view of the caller. */
  save(changed?: RoomRecord): RoomView;
  /** Like `after`, but the caller is answered only then. An invitation reported as sent must survive a crash. */
  beforeAnswer(effect: () => Promise<unknown>): void;
}

/** An operation that changes nothing. It may take its time, for example to ask another homeserver. */
export interface RoomRead {
  readonly kind: 'read';
  run(context: RoomOpContext): RoomOpResult | Promise<RoomOpResult>;
}

/** An operation that changes the room in one transaction. It can't wait, and runs again if the transaction fails. */
export interface RoomChange {
  readonly kind: 'change';
  /** The share of the disk that the operation uses. When that is full, the operation is refused. */
  readonly share?: 'records' | 'needful';
  run(context: RoomOpContext): RoomOpResult;
}

export type RoomOperation = RoomRead | RoomChange;

export const read = (run: RoomRead['run']): RoomOperation => ({ kind: 'read', run });
export const change = (run: RoomChange['run']): RoomOperation => ({ kind: 'change', run });
export const content = (run: RoomChange['run']): RoomOperation => ({
  kind: 'change',
  share: 'records',
  run,
});
/** An operation that hands out keys. Keys have their own share of the disk: nobody can read without them. */
export const keys = (run: RoomChange['run']): RoomOperation => ({ kind: 'change', share: 'needful', run });

/** What operations use of the homeserver. Each takes what it needs. */
export interface RoomOpNeeds extends Pick<Services, 'cfg' | 'rules' | 'now' | 'log'> {
  readonly store: RoomStore &
    Pick<
      Store,
      | '_together'
      | 'seq'
      | 'getPrivacy'
      | 'getUser'
      | 'hasReaders'
      | 'isMessageKnown'
      | 'findMessage'
      | 'isPeer'
      | 'logDel'
      | 'pushDeletion'
      | 'oweDeletion'
      | 'owedDeletions'
      | 'settleDeletion'
      | '_tx'
      | 'takeAway'
      | 'isPurged'
      | 'markPurged'
      | 'pushKeyReq'
      | 'forgetInvite'
    >;
  readonly storage: Pick<StorageManager, 'removeOfMessage'>;
  readonly intake: Pick<Intake, 'records' | 'needful'>;
  readonly live: Pick<Live, 'notifyEvent' | 'openAmong' | 'isOpen'>;
  readonly presence: Pick<Presence, 'roomOnlineCountFresh'>;
  readonly delivery: Pick<Delivery, 'deliver' | 'accountState'>;
  readonly federation: Pick<
    Federation,
    | 'federationPost'
    | 'federationTell'
    | 'federationAsk'
    | 'federationGet'
    | 'askHome'
    | 'resolveBaseUrl'
    | 'fedPorts'
  >;
  readonly notices: Pick<Notices, 'routeInvite' | 'routeDeletion'>;
  readonly delivered: Pick<DeliveredCounter, 'bumpDelivered'>;
  readonly events: RoomEvents;
  readonly fanout: RoomFanout;
  readonly slowMode: SlowMode;
  readonly registry: RoomRegistry;
}

/** Operations by their names on the wire. */
export type RoomOps = (needs: RoomOpNeeds) => Readonly<Record<string, RoomOperation>>;

export const ok = (data: object = { ok: true }): RoomOpResult => ({ status: 200, data });

/** Refuses an operation. `extra` has what the client needs to go on, such as the current `epoch`. */
export const refuse = (status: number, error: string, code?: AnyCode, extra?: object): RoomOpResult => ({
  status,
  data: { error, ...(code !== undefined && { code }), ...extra },
});
export const NOT_IN = refuse(403, 'Вы не участник', 'not-member');
export const NO_SECTION = refuse(404, 'Подпапка не найдена', 'sec-gone');
export const SEC_DENIED = refuse(403, 'Нет доступа к подпапке', 'sec-denied');

/** A refusal before anything was changed. Other operations in the same transaction needn't run again. */
export class Refusal extends AppError {}

/** Asks the rules of rooms. What they refuse is answered with their text and this status. */
export function fromModel<T>(status: number, ask: () => T): T {
  try {
    return ask();
  } catch (error) {
    if (error instanceof AppError) throw new Refusal(error.message, { status, code: error.code });
    throw error;
  }
}
