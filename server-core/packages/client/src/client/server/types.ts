/** The address in use and the nodes of a homeserver cluster. */
import type { Fields } from '@tarvesk/wire';

export interface NodePing {
  host: string;
  cc: string;
  label: string;
  ms: number | null;
}

export interface ServerMembers {
  relayUrls?: unknown[] | null;
  /** The homeserver knows UDP relays. */
  _udpKnown?: boolean;
  _udpRelay?: Fields | null;

  rebaseIfInsecure(): Promise<boolean>;
  serverConfig(): Promise<Fields>;
  /** The empty host is the home address. Null: no answer. */
  pingOne(host: string, timeoutMs?: number): Promise<number | null>;
  pingClusterNodes(options?: { timeoutMs?: number }): Promise<{
    home: { host: string; ms: number | null };
    nodes: NodePing[];
    choice: string;
  }>;
  selectServer(host: string): string;
  serverChoiceHost(): string;
  _baseForHost(host: string): string;
  _failoverIfDown(): Promise<boolean>;
}
