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
  /**
   * The id of this device. Without it the client works for a single device: it publishes no device bundle, tells no
   * other devices of changes and confirms no messages.
   */
  deviceId?: string;
  /** The key that the stealth relays of the network share with all clients. Neither saved nor sent. */
  relayPsk?: string;
  /** The server name that an observer of a stealth connection sees. Not saved. */
  coverName?: string;
}

/** Stores the host's messages and the client's state. Only then is the homeserver told that a message has arrived. */
export type PersistHook = { saveMessages(): unknown; saveState(): unknown } | (() => unknown);

/**
 * Gets each event. It may return a promise that settles once the host has applied the event. Events may come out of
 * order, and again after a crash: `from` and `msgId` tell a repeat. Sort a chat by `sts`, the time of writing, or by
 * `seq`, the place in the account's feed.
 */
export type EventSink = (event: ClientEvent) => unknown;

export type { DeviceInfo };
