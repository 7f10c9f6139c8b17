/** What the homeserver's process and the application say to each other. */
import type { StatusSnapshot } from './snapshot.ts';

export type RunnerMessage =
  | { readonly type: 'ready'; readonly info: StatusSnapshot | { readonly running: false } }
  | ({ readonly type: 'status' } & (StatusSnapshot | { readonly running: false }))
  | { readonly type: 'fatal'; readonly error: string };

export interface RunnerRequest {
  readonly cmd: 'shutdown' | 'status';
}

/** The variable with the homeserver's settings. They hold secrets, so the runner takes them out of its environment. */
export const OVERRIDES = 'TKSRV_OVERRIDES';
