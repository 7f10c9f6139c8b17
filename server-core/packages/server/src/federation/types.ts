import type { GoneCode } from '@tarvesk/wire';

/**
 * The result of a request to another homeserver. `status` and `data` are that homeserver's answer, if there was one.
 */
export type FederationResult =
  | {
      ok: true;
      status?: number;
      data?: unknown;
      /**
       * True when the request lies on dead-drop nodes, as many as `replicas` says. It is placed again until the other
       * homeserver has confirmed it.
       */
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
  /** The answer's JSON, parsed. Undefined when the answer was no JSON. */
  data: unknown;
}

export interface FederationPostOptions {
  /** Keeps the request in the outbox when it can't be delivered now. The default is true. */
  queue?: boolean;
  /**
   * True when the request tells of something that is done already. It is written down before the first try, since
   * nobody would ask for it again after a crash.
   */
  isAfterthought?: boolean;
  /** Called once the request is written into the outbox. */
  written?: () => void;
  /**
   * True when a user waits until many homeservers were asked. The request then goes into the outbox after a shorter
   * wait.
   */
  isOneOfMany?: boolean;
  /** The acting user, if the body names none. That user's domain signs the request. */
  as?: string;
}

export type GateResult =
  | {
      ok: true;
      origin: string | null;
      /**
       * When the request was signed, and whether it came over dead-drop nodes. Only for signed requests with a JSON
       * body.
       */
      sent?: Sent;
      body?: Record<string, unknown>;
      /** Must be called with the status of the answer. */
      ended?: (status: number) => void;
    }
  | { ok: false; code?: number; error: string };

export interface Sent {
  /** When the request was signed, by its sender's clock. */
  readonly at: number;
  /** True when the request came over dead-drop nodes. Newer requests may have arrived days before it. */
  readonly isLate: boolean;
}
