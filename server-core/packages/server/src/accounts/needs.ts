/** What signing in and out, and whatever an account keeps about itself, uses of the homeserver. */
import type { Services } from '../services.ts';

export type AccountNeeds = Pick<
  Services,
  | 'cfg'
  | 'store'
  | 'intake'
  | 'rules'
  | 'lockout'
  | 'delivery'
  | 'presence'
  | 'live'
  | 'pushWake'
  | 'federation'
  | 'now'
>;
