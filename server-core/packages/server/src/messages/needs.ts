/** What the deeds use of the homeserver. Each takes apart what it needs. */
import type { Services } from '../services.ts';

export type MessagesNeeds = Pick<
  Services,
  'store' | 'storage' | 'intake' | 'rooms' | 'rules' | 'delivery' | 'notices' | 'live' | 'now' | 'log'
>;
