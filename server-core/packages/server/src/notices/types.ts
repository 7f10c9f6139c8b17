import type { Federation } from '../federation/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { Services } from '../services.ts';
import type { RouteAway } from './route.ts';

export interface NoticesNeeds
  extends Pick<Services, 'store' | 'storage' | 'live' | 'rules' | 'delivery' | 'now'> {
  readonly rooms: Pick<RoomDispatcher, 'mayTakeAway' | 'moderates' | 'unpinDeleted'>;
  readonly federationPost: Federation['federationPost'];
}

export interface NoticeParts extends NoticesNeeds {
  readonly routeAway: RouteAway;
}

/** `gone`: nobody here has the message. `affected`: the number of users who were told. */
export type DeleteOutcome =
  { ok: true; gone: true } | { ok: true; affected: number } | { ok: false; code: 403 };

export interface PurgeOutcome {
  /** The number of deleted messages. */
  removed: number;
  msgIds: string[];
  /** The number of deleted files. */
  media: number;
  /** Everything in the chat up to this history number is erased. */
  seq: number;
  at: number;
}
