/** The result of delivering an envelope. */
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

/** `stale`: the recipient's homeserver has been silent for a day. `expired`: the message is no longer sent again. */
export type DeliveryFate = 'gone' | 'stale' | 'expired';

export interface DeliveryResult {
  delivered: boolean;
  queued?: boolean;
  gone?: GoneCode;
  /** A text for the sender when the recipient's account has ended. `code` is the same as `gone`. */
  error?: string;
  code?: GoneCode;
  deletedAt?: number;
  diedOn?: string;
  /** True when the recipient's homeserver has been silent for long. `since` says since when. */
  stale?: boolean;
  since?: number;
}
