/** What becomes of one envelope to one recipient. */
import type { Envelope, GoneCode } from '@tarvesk/wire';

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

export interface Delivery {
  recipientGone(userId: string): GoneCode | null;
  goneStatus(code: GoneCode): 404 | 410;
  goneBody(userId: string, code: GoneCode): Record<string, unknown>;
  goneInfo(userId: string, code: GoneCode): Record<string, unknown>;
  isBlockedBy(target: string, sender: string | null): boolean;
  /**
   * True when `to` has blocked the sender. In a room that both share the block does not count, and only the room itself
   * can say so: `byRoom` is set when its home server brings the envelope.
   */
  isUnwelcome(envelope: Envelope, byRoom?: boolean): boolean;
  /**
   * True when the envelope names a room of another server, and that says that the sender is not in it. What the room itself
   * brings is late at most.
   */
  isOutsider(envelope: Envelope, byRoom?: boolean): Promise<boolean>;
  /**
   * A repeat is not new, nor is what was written to somebody gone. `payer` is the homeserver that brings it; without one
   * the sender pays for its room.
   */
  deliverLocal(
    envelope: Envelope,
    byRoom?: boolean,
    payer?: string,
  ): Promise<{ isNew: boolean; gone?: GoneCode }>;
  /** `isPaid`: its room was counted when the sender left it here. */
  deliver(envelope: Envelope, isPaid?: boolean): Promise<DeliveryResult>;
  /** Tells the sender's devices what became of a message that could not be delivered at once. */
  dlvNotify(envelope: Envelope, state: DeliveryFate, code?: GoneCode): void;
  localGaps(userId: string, msgIds: readonly string[], requester: string | null): Record<string, unknown>;
  deliveryGapsFor(
    to: string,
    msgIds: readonly string[],
    requester: string | null,
  ): Promise<Record<string, unknown>>;
  mediaPolicyFor(userId: string, sender: string | null): Record<string, boolean>;
  /** The user's signed device list; null when there is none. */
  devManifestOf(userId: string): Record<string, unknown> | null;
}

export interface ScheduledSends {
  drainScheduled(): Promise<void>;
}

export interface DeliveredCounter {
  bumpDelivered(count?: number): void;
  total(): number;
  persistDelivered(): void;
}
