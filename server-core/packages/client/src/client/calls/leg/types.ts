/** The types of a media leg: for its host, and between its parts. */
import type { UdpNode } from '@tarvesk/transport';

export type RelayAddress =
  | { readonly ws: true; readonly url: string }
  | { readonly ws?: false; readonly host: string; readonly port: number; readonly psk?: string };

/** A relay's address: the text that homeservers and offers carry, or its parsed form. */
export type RelayCandidate = string | RelayAddress;

export type CallPath = 'relay' | 'udp' | 'udp-relay';

/** Functions of the host app. An error in one of them doesn't touch the leg. */
export interface LegHooks {
  /** Gets each media payload, in the order of sending. */
  readonly onMedia?: ((payload: Uint8Array) => unknown) | undefined;
  /** Called for every frame that arrives, before it is opened. */
  readonly onRaw?: (() => unknown) | undefined;
  /** Gets each control payload, from its first byte (7) on. */
  readonly onCtrl?: ((payload: Uint8Array) => unknown) | undefined;
}

export interface PathHooks {
  readonly onPath?: ((path: CallPath) => unknown) | null | undefined;
  readonly log?: ((line: string) => unknown) | null | undefined;
}

export interface UdpSettings extends PathHooks {
  /** The host of the reflector, which tells a device its own address. Without one the call stays on its relay. */
  readonly reflect: string;
  readonly reflectPort?: number;
  readonly relay: { readonly host: string; readonly port: number } | null;
  readonly nodes?: readonly UdpNode[] | null;
}

export interface CallOptions extends LegHooks, Pick<PathHooks, 'log'> {
  readonly callId: string;
  readonly mediaKey: Uint8Array;
  /** A single relay, for hosts that give no list in `relays`. */
  readonly relay?: RelayCandidate | null;
  readonly relays?: readonly RelayCandidate[];
  readonly ticket?: string | null;
  readonly udp?: UdpSettings | null;
  /** The key that all stealth relays of the network share. */
  readonly relayPsk?: string | undefined;
  /** The server name that an observer of a stealth connection sees. */
  readonly coverName?: string | undefined;
}

export interface RelayLink {
  sendFrame(frame: Uint8Array): void;
  backlogBytes(): number;
  close(): void;
}

export interface RelayLinkEvents {
  frame(frame: Uint8Array): void;
  /** Called when an open link has ended, unless `close` ended it. */
  closed(): void;
}

export interface TransportInfo {
  readonly path: CallPath;
  /** Whether the call may use UDP. */
  readonly udp: boolean;
  /** Whether UDP carries the media now. */
  readonly udpActive: boolean;
  readonly udpPath: 'direct' | 'relay' | null;
  readonly relayUsed: string | null;
  /** How many relay connections are open. If none is for long, the relays refuse the call, or there is no network. */
  readonly relayLinks: number;
  /** When the peer was last heard, ms. It tells the host app when a call is dead. */
  readonly heardAt: number | null;
}
