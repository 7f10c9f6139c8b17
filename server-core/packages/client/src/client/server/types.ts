/** The members for the homeserver's address and the nodes of its cluster. */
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
  /** Facts about the homeserver, for an app to show. */
  serverInfo(): Promise<ServerInfo>;
  /**
   * Measures how long a node takes to answer, in ms; null when it doesn't. The empty name stands for the home address.
   */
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
  /** The relay for calls over UDP. Null: the homeserver has none. Undefined: the homeserver is too old to name one. */
  udpRelay?: Fields | null | undefined;
  failOver(): Promise<boolean>;
}
