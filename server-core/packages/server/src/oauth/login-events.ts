/** What provider and home server tell each other about a login. */
import type { PassedProfile, Pending } from './records.ts';

/** A login that the provider asks the user's own server to confirm. */
export interface LoginRequestEvent extends Pending {
  user: string;
}

/** The user's answer. */
export interface LoginResult {
  reqId: string;
  user: string;
  allow: boolean;
  /** The number that the user picked, 0 for none. */
  choice: number;
  profile: PassedProfile | null;
  remember: boolean;
  assertion: string | null;
}

/** How long a person has to confirm a login. After that it has to be begun anew on the site. */
export const OAUTH_REQ_TTL = 120_000;
export const ANSWER_MS = 10_000;
