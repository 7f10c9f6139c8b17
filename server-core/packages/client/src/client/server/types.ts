/** The address in use and the nodes of a homeserver cluster. */
import type { Fields } from '@tarvesk/wire';

export interface NodePing {
  host: string;
  cc: string;
  label: string;
  ms: number | null;
}

interface ServerInfo {
  ok: boolean;
  error: string | null;
  ping: number;
  online: boolean;
  since: number;
  baseUrl: string;
  domain: string;
  version: unknown;
  registrationEnabled: boolean;
  requiresInvite: boolean;
  historyRetention: unknown;
  relayUrl: unknown;
}

/** The members that host apps call. */
export interface ServerMembers {
  relayUrls?: unknown[] | null;
  rebaseIfInsecure(): Promise<boolean>;
  serverConfig(): Promise<Fields>;
  /** What the host shows about its homeserver. */
  serverInfo(): Promise<ServerInfo>;
  /** The empty host is the home address. Null: no answer. */
  pingOne(host: string, timeoutMs?: number): Promise<number | null>;
  pingClusterNodes(options?: { timeoutMs?: number }): Promise<{
    home: { host: string; ms: number | null };
    nodes: NodePing[];
    choice: string;
  }>;
  selectServer(host: string): string;
  serverChoiceHost(): string;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface ServerChoice {
  /** Null: there is none; undefined: the homeserver is too old to say. */
  udpRelay?: Fields | null | undefined;
  failOver(): Promise<boolean>;
}
