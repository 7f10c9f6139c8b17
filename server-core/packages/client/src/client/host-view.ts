/** The client as a host sees it: without the members that features keep for each other. */
import { TarveskClient as WholeClient } from './index.ts';
import type { Areas, Client } from './types/client.ts';
import type { ClientOptions } from './types/host.ts';
import type { ClientState } from './types/state.ts';

export type { AccountBackupFile, AccountSecret, LoginReply } from './account/types.ts';
export { displayRoomName, looksLikeRoomId, parseJoinLink } from './links.ts';
export type { ClientEvent, EventKind, EventOf } from './types/events.ts';
export type { ClientOptions, DeviceInfo, EventSink, PersistHook } from './types/host.ts';
export type { ClientState } from './types/state.ts';

export interface TarveskClient extends Omit<Client, `_${string}` | keyof Areas | 'init'> {
  init(): Promise<TarveskClient>;
}

interface TarveskClientClass extends Omit<typeof WholeClient, `_${string}` | 'prototype' | 'fromState'> {
  new (options: ClientOptions): TarveskClient;
  fromState(state: ClientState): TarveskClient;
}

export const TarveskClient: TarveskClientClass = WholeClient;
