/** How many logins may begin in a minute, shared out by the paths of those who begin them. */
import { BoundedMap, createPace, MINUTE_MS, type Owner, type Pace } from '@tarvesk/basics';

/** Each is written down, before anybody has proven anything. */
const VISITS = 20_000;
/** Each may ask another homeserver. */
const STARTS = 8000;
/** On the devices of one user, who has to find his own among them. */
const PROMPTS = 80;
const MAX_USERS = 10_000;

export type LoginPaces = ReturnType<typeof createLoginPaces>;

export function createLoginPaces(now: () => number) {
  const pace = (most: number): Pace => createPace({ most, ms: MINUTE_MS, now });
  const users = new BoundedMap<string, Pace>({ max: MAX_USERS, ttlMs: MINUTE_MS, now });
  return {
    mayVisit: pace(VISITS),
    mayStart: pace(STARTS),
    mayPrompt(user: string, by: Owner): boolean {
      const own = users.get(user) ?? pace(PROMPTS);
      if (!users.has(user)) users.set(user, own);
      return own(by);
    },
  };
}
