import type { GoneCode } from '@tarvesk/wire';

/** What came of a request. `status` and `data` are the other homeserver's answer, where there was one. */
export type FederationResult =
  | {
      ok: true;
      status?: number;
      data?: unknown;
      /** The request lies on so many dead-drop nodes. It is placed anew until the other homeserver has confirmed it. */
      viaDeaddrop?: true;
      replicas?: number;
    }
  | {
      ok: false;
      queued?: true;
      gone?: GoneCode;
      deletedAt?: number;
      diedOn?: string;
      stale?: true;
      since?: number;
      status?: number;
      data?: unknown;
    };

export interface PeerAnswer {
  status: number;
  /** The parsed JSON. Undefined when the answer was none. */
  data: unknown;
}

export interface FederationPostOptions {
  /** Keeps the request in the outbox when it can't be delivered now. The default is true. */
  queue?: boolean;
  /**
   * The request tells of something that is done already, so nobody would ask for it again. It is written down before
   * the first try.
   */
  isAfterthought?: boolean;
  /** Called once the request is written into the outbox. */
  written?: () => void;
  /** Somebody waits until many homeservers have been asked. So the request is written down after a short wait. */
  isOneOfMany?: boolean;
  /** The acting user, where the body names none. The request is signed as this user's domain. */
  as?: string;
}

export type GateResult =
  | {
      ok: true;
      origin: string | null;
      /** Set for signed requests with a JSON body. */
      sent?: Sent;
      body?: Record<string, unknown>;
      /** Has to be called once the request is answered. */
      ended?: (status: number) => void;
    }
  | { ok: false; code?: number; error: string };

export interface Sent {
  /** When the request was signed, by its sender's clock. */
  readonly at: number;
  /** The request came over dead-drop nodes. Later ones may have arrived days before it. */
  readonly isLate: boolean;
}
