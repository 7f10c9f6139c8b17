/** Applies what the operator has changed on the page. */
import { listOf } from './kinds.ts';
import { cleanPatch, type Settings } from './settings.ts';

export const domainOf = ({ domain }: Settings): string => domain.trim() || 'localhost';

/** `accounts` is null when the homeserver doesn't answer. */
export function changeSettings(before: Settings, patch: unknown, accounts: number | null): Settings {
  const after = { ...before, ...cleanPatch(patch) };

  // Names of accounts end with the former domain. It stays among the domains, or no message would reach them.
  const former = domainOf(before);
  const served = [domainOf(after), ...listOf(after.domains)].map((domain) => domain.toLowerCase());
  if (accounts !== 0 && !served.includes(former.toLowerCase()))
    after.domains = [...listOf(after.domains), former].join('\n');
  return after;
}
