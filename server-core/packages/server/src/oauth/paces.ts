/** How many logins may begin in a minute. Nobody has proven who he is yet. */
import { BoundedMap, MINUTE_MS } from '@tarvesk/basics';

const FROM_ADDRESS = 20;
/** At the provider, and at the user's own homeserver: strangers can type anybody's name. */
const [FOR_USER, PROMPTS] = [5, 10];
const MAX_NAMES = 10_000;

export type LoginPaces = ReturnType<typeof createLoginPaces>;

export function createLoginPaces(now: () => number) {
  /** Refused tries count as well. */
  function atMost(most: number) {
    const tries = new BoundedMap<string, number[]>({ max: MAX_NAMES, ttlMs: MINUTE_MS, now });
    return (name: string): boolean => {
      const recent = (tries.get(name) ?? []).filter((at) => now() - at < MINUTE_MS).slice(-most);
      tries.set(name, [...recent, now()]);
      return recent.length < most;
    };
  }

  return {
    /** Whether another login may begin from this address. */
    mayStart: atMost(FROM_ADDRESS),
    /** Whether the user's name may be typed once more. */
    mayAskFor: atMost(FOR_USER),
    /** Whether providers may ask the user's devices once more. */
    mayPrompt: atMost(PROMPTS),
  };
}
