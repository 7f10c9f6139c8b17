/** Limits how many logins begin in a minute. Somebody who begins one has not proven yet who he is. */
import { BoundedMap, MINUTE_MS } from '@tarvesk/basics';

const FROM_ADDRESS = 20;
/**
 * How often a minute a user's name may be typed at the provider, and how often providers may ask the user's devices.
 * Strangers can type anybody's name.
 */
const [FOR_USER, PROMPTS] = [5, 10];
const MAX_NAMES = 10_000;

export type LoginPaces = ReturnType<typeof createLoginPaces>;

export function createLoginPaces(now: () => number) {
  /** Allows `most` tries a minute for each name. Refused tries count as well. */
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
