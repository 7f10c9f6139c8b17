/** What becomes of one envelope to one recipient. */
import type { GoneCode } from '@tarvesk/wire';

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
