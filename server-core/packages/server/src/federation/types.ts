/** What this homeserver says to others, and how it knows them. */
import type { IncomingMessage } from 'node:http';
import type { Envelope, GoneCode } from '@tarvesk/wire';
import type { MediaPull } from './media-pull.ts';
import type { MediaPush } from './media-push.ts';
import type { MediaReceive } from './media-receive.ts';

/** `status` and `data` are the peer's answer, where there was one. */
export type FederationResult =
  | {
      ok: true;
      status?: number;
      data?: unknown;
      /** It lies on so many dead-drop nodes, and is repeated until the other server has it. */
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
  /** The parsed JSON; undefined when the answer was none. */
  data: unknown;
}

export interface FederationPostOptions {
  /** Keep the request in the outbox when it cannot be delivered now (default true). */
  queue?: boolean;
  /** Old receivers confirm a destructive request by asking back; adds what they need for it. */
  verify?: boolean;
  /** Its cause is settled already, and nobody would ask for it again: it is written down before the first attempt. */
  isAfterthought?: boolean;
  /** The acting user, where the body does not name one: the request is signed as this user's domain. */
  as?: string;
}

export type GateResult =
  | {
      ok: true;
      origin: string | null;
      body?: Record<string, unknown>;
      /** To be called once the request is answered. */
      ended?: (isFailure: boolean) => void;
    }
  | { ok: false; code?: number; error: string };

export interface Sent {
  /** By the clock of its sender. */
  readonly at: number;
  /** It came through the dead drops, where others may have overtaken it for days. */
  readonly isLate: boolean;
}

export interface Federation extends MediaPush, MediaReceive, MediaPull {
  /** The served domain of the acting user (`as`, else the one that the body names) stands as the signer. */
  signFed(target: string, path: string, body?: object, as?: string): Record<string, unknown>;
  /** The value of the header `x-tarvesk-fed`, for requests whose body is bytes. */
  signFedHeader(target: string, pathWithQuery: string, as?: string): string;
  fedGate(
    request: IncomingMessage,
    path: string,
    url: URL,
    readBody: () => Promise<unknown>,
  ): Promise<GateResult>;
  /** When a verified request was signed, and by which road it came. */
  fedSent(request: IncomingMessage): Sent | null;
  /**
   * When a packet was signed that came through the dead drops, where others may have overtaken it for days. Null for a
   * request that came straight: its sender keeps the order.
   */
  fedSignedAt(request: IncomingMessage): number | null;
  /** Whether the verified origin may speak for this user, or relays for the room it is home to. */
  fedFromOk(origin: string | null, from: unknown, roomId?: unknown): boolean;
  /** Whether a destructive request really comes from `from`'s server: by its signature, else by asking back. */
  fedVerified(
    request: IncomingMessage,
    path: string,
    origin: string | null,
    body: Record<string, unknown>,
  ): Promise<boolean>;
  resolveBaseUrl(domain: string): Promise<string>;
  /** The long-term keys of a homeserver, for packets sealed to it. */
  resolvePubkeys(domain: string): Promise<{ ed: string; x: string } | null>;
  /** Never fails. A request that could not be handed over waits in the outbox, safely written. */
  federationPost(
    domain: string,
    path: string,
    body: object,
    options?: FederationPostOptions,
  ): Promise<FederationResult>;
  /** Resolves once everything that was posted has been handed over, waits safely, or is lost for good. */
  postsSettled(): Promise<void>;
  /** One signed attempt whose answer may go on to a client; null when none came that may. */
  federationAsk(
    domain: string,
    path: string,
    body: object,
    timeoutMs: number,
    as?: string,
  ): Promise<PeerAnswer | null>;
  /** True while another server with this one's keys stands at its address; after `patienceMs` by what is known so far. */
  isDouble(patienceMs?: number): Promise<boolean>;
  /** Shows a server that asks for itself at this address that its keys are here too. Nothing for other questions. */
  proofFor(id: string): string | undefined;
  /** A guarded GET of a JSON document on another homeserver; null when no answer came. */
  federationGet(domain: string, pathAndQuery: string, timeoutMs: number): Promise<PeerAnswer | null>;
  /** Asks a user's own homeserver; null when it gave no JSON object that may go on to a client. */
  askHome(
    userId: string,
    route: string,
    options: {
      timeoutMs: number;
      query?: Readonly<Record<string, unknown>>;
      /** The address of a caller without a login, who may cause only so many questions at a time. */
      stranger?: string | undefined;
    },
  ): Promise<{ status: number; data: Record<string, unknown> } | null>;
  federateSend(envelope: Envelope): Promise<FederationResult>;
  fedOldestQueued(domain: string): number;
  /** How long a peer may be silent before senders are told. */
  readonly fedStaleMs: number;
  drainOutbox(): Promise<void>;
  /** Marks this process's own re-posts of packets that came through the dead drops. */
  readonly ddSecret: string;
  /** The ports on which other homeservers are looked for, in order. */
  readonly fedPorts: readonly number[];
}
