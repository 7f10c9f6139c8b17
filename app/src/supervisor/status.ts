/** What the page is shown: the operator's settings, over what the homeserver last said. */
import type { StatusSnapshot } from '../runner/snapshot.ts';
import type { PageSettings } from '../settings/settings.ts';

export type StatusBase = PageSettings & { readonly dataDir: string; readonly version: string };

export type Status =
  | (StatusBase & Omit<StatusSnapshot, keyof StatusBase | 'running'> & { readonly running: true })
  | (StatusBase & { readonly running: false; readonly error?: string });

export interface ServerState {
  /** A process serves, or is on its way to. */
  readonly alive: boolean;
  readonly error: string | null;
  readonly snapshot: StatusSnapshot | null;
}

export function statusOf({ alive, error, snapshot }: ServerState, base: StatusBase): Status {
  if (error) return { ...base, running: false, error };
  if (!alive || !snapshot) return { ...base, running: false };
  return { ...snapshot, ...base, running: true };
}
