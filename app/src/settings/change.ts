/** What a change on the page makes of the settings. */
import { listOf } from './kinds.ts';
import { cleanPatch, type Settings } from './settings.ts';

export const domainOf = ({ domain }: Settings): string => domain.trim() || 'localhost';

/** `accounts` is null while nobody can tell how many there are. */
export function changeSettings(before: Settings, patch: unknown, accounts: number | null): Settings {
  const after = { ...before, ...cleanPatch(patch) };

  // Whoever has an account keeps its name: without the old domain no message would reach them any more.
  const former = domainOf(before);
  const served = [domainOf(after), ...listOf(after.domains)].map((domain) => domain.toLowerCase());
  if (accounts !== 0 && !served.includes(former.toLowerCase()))
    after.domains = [...listOf(after.domains), former].join('\n');
  return after;
}
