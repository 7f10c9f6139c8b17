/** Connections that a web page can't open. `#link` imports those of Node.js, or stand-ins for a page. */

export interface StealthLinkOptions {
  readonly host: string;
  readonly port: number;
  /** The server name that an observer of the connection sees. */
  readonly servername: string;
  readonly psk: string;
  onFrame(payload: Uint8Array): void;
  /** Called when the open link has closed, whichever side has closed it. */
  onClose?(): void;
  /** Ends the attempt to open the link. */
  readonly signal?: AbortSignal;
}

export interface StealthLink {
  readonly socket: { readonly destroyed: boolean; destroy(): void };
  sendFrame(payload: Uint8Array): void;
  /** Bytes that wait to be sent. */
  backlogBytes(): number;
  close(): void;
}

/** Opens a tunnel. There is no time-out: callers give up by `signal`. */
export type ConnectStealth = (options: StealthLinkOptions) => Promise<StealthLink>;

export interface UdpLinkOptions {
  /** Names the call. Only the first 8 bytes count. */
  readonly connId: Uint8Array;
  readonly reflectHost?: string | null;
  readonly reflectPort?: number;
  readonly relay?: { readonly host?: string; readonly port?: number } | null;
  /** How long a direct path is looked for before the relay is tried. */
  readonly relayAfterMs?: number;
  onFrame?(frame: Uint8Array): void;
  onReady?(path: UdpPath): void;
  log?(line: string): void;
}

export type UdpPath = 'direct' | 'relay';

export interface UdpLink {
  /** Completes with the link once its socket is bound. */
  begin(): Promise<UdpLink>;
  /** Addresses at which the peer may try this link, one a line. */
  candidates(): string;
  reflexive(): string | null;
  addPeerCandidates(text: string): void;
  /** Throws for a frame that is too large, before any part of it is sent. */
  send(frame: Uint8Array): void;
  sendFrame(frame: Uint8Array): void;
  backlogBytes(): number;
  readonly path: UdpPath | null;
  readonly confirmed: boolean;
  close(): void;
}

export type CreateUdpLink = (options: UdpLinkOptions) => UdpLink;

/** A UDP node as homeservers list it. */
export interface UdpNode {
  readonly host: string;
  readonly rzPort?: number;
  readonly relayPort?: number;
  readonly country?: string;
}

/** Milliseconds to the node and back; null when it did not answer. */
export type MeasuredNode<Node extends UdpNode = UdpNode> = Node & { readonly rtt: number | null };

export type PingNodes = <Node extends UdpNode>(
  nodes: readonly Node[],
  options?: { readonly timeoutMs?: number },
) => Promise<MeasuredNode<Node>[]>;

export interface Links {
  readonly connectStealth: ConnectStealth;
  /** Null where the runtime has no UDP. */
  readonly createUdpLink: CreateUdpLink | null;
  readonly pingNodes: PingNodes;
}
