/** What the homeserver's process and the application say to each other. */
import type { HomeserverHandle } from '@tarvesk/server';

export interface StatusSnapshot {
  readonly running: true;
  readonly version: string;
  readonly domain: string;
  readonly port: number;
  readonly boundPorts: readonly number[];
  readonly serverId: string | null;
  readonly registrationEnabled: boolean;
  readonly requiresInvite: boolean;
  readonly retention: string | null;
  readonly relay: boolean;
  readonly rendezvous: boolean;
  readonly federation: boolean;
  readonly storageBytes: number;
  readonly storageMaxBytes: number;
  readonly users: number;
  /** Since the process started. */
  readonly uptimeMs: number;
  readonly cluster: ReturnType<HomeserverHandle['cluster']['status']> | { readonly enabled: false };
}

export type RunnerMessage =
  | { readonly type: 'ready'; readonly info: StatusSnapshot | { readonly running: false } }
  | ({ readonly type: 'status' } & (StatusSnapshot | { readonly running: false }))
  | { readonly type: 'fatal'; readonly error: string };

export interface RunnerRequest {
  readonly cmd: 'shutdown' | 'status';
}

/** The variable with the homeserver's settings. They hold secrets, so the runner takes them out of its environment. */
export const OVERRIDES = 'TKSRV_OVERRIDES';
