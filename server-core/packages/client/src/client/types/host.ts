/** What a host gives the client: options and hooks. */
import type { DeviceInfo } from '@tarvesk/wire';
import type { ClientEvent } from './events.ts';

export interface AccountOptions {
  name: string;
  userId: string;
  /** Scheme, host and port of the homeserver, without a path. */
  baseUrl: string;
  /** Base address of the network's wallet service. */
  bankBase?: string;
}

export interface ClientOptions extends AccountOptions {
  /** Absent: single-device mode, without device bundle, own-device sync and acknowledgements. */
  deviceId?: string;
  /** The key that the stealth relays of the network share with all clients. Neither saved nor sent. */
  relayPsk?: string;
  /** The server name that an observer of a stealth connection sees. Not saved. */
  coverName?: string;
}

/** Stores messages and state. The homeserver is told that a message has arrived only once both are stored. */
export type PersistHook = { saveMessages(): unknown; saveState(): unknown } | (() => unknown);

/**
 * May return a promise that settles once the host has applied the event.
 *
 * Events may come out of order, and again after a crash: a text may wait for its key, and own copies come ahead of a
 * backlog. `from` and `msgId` tell a repeat. Sort a chat by `sts`, the time of writing, or by `seq`, the place in the
 * account's feed.
 */
export type EventSink = (event: ClientEvent) => unknown;

export type { DeviceInfo };
