/** Applies what the operator has changed on the page. */
import { listOf } from './kinds.ts';
import { cleanPatch, type Settings } from './settings.ts';

export const domainOf = ({ domain }: Settings): string => domain.trim() || 'localhost';

/** `accounts` says how many accounts the homeserver has; null when it doesn't answer. */
export function changeSettings(before: Settings, patch: unknown, accounts: number | null): Settings {
  const after = { ...before, ...cleanPatch(patch) };

  // The former domain stays among the domains: names of accounts end with it, and no message would reach them otherwise.
  const former = domainOf(before);
  const served = [domainOf(after), ...listOf(after.domains)].map((domain) => domain.toLowerCase());
  if (accounts !== 0 && !served.includes(former.toLowerCase()))
    after.domains = [...listOf(after.domains), former].join('\n');
  return after;
}
