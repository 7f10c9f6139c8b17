import type { Federation } from '../federation/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { Services } from '../services.ts';
import type { RouteAway } from './route.ts';

export interface NoticesNeeds
  extends Pick<Services, 'store' | 'storage' | 'live' | 'rules' | 'delivery' | 'now'> {
  readonly rooms: Pick<RoomDispatcher, 'mayTakeAway' | 'moderates' | 'unpinDeleted'>;
  readonly federationPost: Federation['federationPost'];
}

/** What the parts have in common. */
export interface NoticeParts extends NoticesNeeds {
  readonly routeAway: RouteAway;
}

/** `gone`: nobody here holds the message. `affected`: how many users are told. */
export type DeleteOutcome =
  { ok: true; gone: true } | { ok: true; affected: number } | { ok: false; code: 403 };

export interface PurgeOutcome {
  /** History rows deleted. */
  removed: number;
  msgIds: string[];
  /** Media blobs deleted. */
  media: number;
  /** Everything of the chat up to this history position is gone. */
  seq: number;
  at: number;
}
