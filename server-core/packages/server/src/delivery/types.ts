/** What becomes of one envelope to one recipient. */
import type { GoneCode } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import type { PushWake } from '../presence/index.ts';
import type { RoomDispatcher } from '../room-ops/index.ts';
import type { Services } from '../services.ts';
import type { DeliveredCounter } from './delivered-counter.ts';

export interface DeliveryOptions extends Pick<Services, 'store' | 'rules' | 'intake' | 'live' | 'now'> {
  readonly federation: Pick<Federation, 'askHome' | 'federateSend'>;
  readonly mayPost: RoomDispatcher['mayPost'];
  readonly mayPostAway?: RoomDispatcher['mayPostAway'];
  readonly wakePush: PushWake['wakePush'];
  readonly bumpDelivered: DeliveredCounter['bumpDelivered'];
}

/** "stale": the peer's server has been silent for long; "expired": the message was given up. */
export type DeliveryFate = 'gone' | 'stale' | 'expired';

export interface DeliveryResult {
  delivered: boolean;
  queued?: boolean;
  gone?: GoneCode;
  /** The text for the sender, and `gone` once more, when a user of this server is gone. */
  error?: string;
  code?: GoneCode;
  deletedAt?: number;
  diedOn?: string;
  /** The peer's server has been silent since `since`. */
  stale?: boolean;
  since?: number;
}
