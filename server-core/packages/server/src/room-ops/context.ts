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

/** How a room's home says that it holds no such message: a room that it doesn't know is another answer. */
export const NO_MESSAGE = 'Сообщение не найдено';

/** The reply of a room operation: the route sends `data` with `status` as they are, here or on another server. */
export interface RoomOpResult {
  readonly status: number;
  readonly data: object;
}

export interface RoomOpContext {
  /** A private copy: a change of it counts only once `saveRoom` got it. */
  readonly room: RoomRecord;
  readonly me: string;
  /** The caller is a participant or the owner. */
  readonly isPart: boolean;
  /** As the client sent them, from here or from another server. */
  readonly params: Fields;
  /** The token of a link into a private room, when the caller came with one. */
  readonly joinToken: string | null;
  /**
   * For everything outside the database: events, invitations, other servers. It runs in order once the change is safe
   * on disk, and not at all when the operation refuses or fails.
   */
  after(effect: () => unknown): void;
  /** Saves the room, or what it has become, and tells the participants then. Gives it as the caller sees it. */
  save(changed?: RoomRecord): RoomView;
  /** The same, and the caller is answered only then: what he takes for done must not be lost when the program ends. */
  beforeAnswer(effect: () => Promise<unknown>): void;
}

/** Changes nothing, and may wait. */
export interface RoomRead {
  readonly kind: 'read';
  run(context: RoomOpContext): RoomOpResult | Promise<RoomOpResult>;
}

/** Runs in one transaction, so it never waits; it may run a second time when that transaction failed. */
export interface RoomChange {
  readonly kind: 'change';
  /** The share of the disk without which it is refused. What other changes bring counts as well. */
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
/** Hands out keys: others read nothing without them. */
export const keys = (run: RoomChange['run']): RoomOperation => ({ kind: 'change', share: 'needful', run });

/** What operations may use; each takes apart the few that it needs. */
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

/** Some of them, each by its name on the wire. */
export type RoomOps = (needs: RoomOpNeeds) => Readonly<Record<string, RoomOperation>>;

export const ok = (data: object = { ok: true }): RoomOpResult => ({ status: 200, data });

/** `extra` holds what a client needs to act on the refusal, such as the current `epoch`. */
export const refuse = (status: number, error: string, code?: AnyCode, extra?: object): RoomOpResult => ({
  status,
  data: { error, ...(code !== undefined && { code }), ...extra },
});
export const NOT_IN = refuse(403, 'Вы не участник', 'not-member');
export const NO_SECTION = refuse(404, 'Подпапка не найдена', 'sec-gone');
export const SEC_DENIED = refuse(403, 'Нет доступа к подпапке', 'sec-denied');

/** Comes before anything is changed: then whatever shares the transaction needn't be done again. */
export class Refusal extends AppError {}

/** Asks the room model. What it refuses becomes the operation's reply, with this status. */
export function fromModel<T>(status: number, ask: () => T): T {
  try {
    return ask();
  } catch (error) {
    if (error instanceof AppError) throw new Refusal(error.message, { status, code: error.code });
    throw error;
  }
}
