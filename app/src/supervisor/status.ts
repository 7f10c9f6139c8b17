/** The state that the page shows: the operator's settings, and what the homeserver last said. */
import type { StatusSnapshot } from '../runner/snapshot.ts';
import type { PageSettings } from '../settings/settings.ts';

export type StatusBase = PageSettings & {
  readonly dataDir: string;
  readonly version: string;
  readonly look: ReturnType<typeof lookOf>;
};

export type Status =
  | (StatusBase & Omit<StatusSnapshot, keyof StatusBase | 'running'> & { readonly running: true })
  | (StatusBase & { readonly running: false; readonly error?: string });

export interface ServerState {
  /** Whether the homeserver's process runs or is starting. */
  readonly alive: boolean;
  readonly error: string | null;
  readonly snapshot: StatusSnapshot | null;
}

/** "Online" means that the server takes messages. */
export function lookOf({ alive, error, snapshot }: ServerState): 'online' | 'starting' | 'stopped' | 'error' {
  if (error || snapshot?.problem) return 'error';
  if (!alive) return 'stopped';
  return snapshot ? 'online' : 'starting';
}

export function statusOf(state: ServerState, settings: Omit<StatusBase, 'look'>): Status {
  const { alive, error, snapshot } = state;
  const base = { ...settings, look: lookOf(state) };
  if (error) return { ...base, running: false, error };
  if (!alive || !snapshot) return { ...base, running: false };
  return { ...snapshot, ...base, running: true };
}
