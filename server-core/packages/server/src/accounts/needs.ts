/** The parts of the homeserver that accounts need. */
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
