/** The parts of the homeserver that the files of this folder use. */
import type { Services } from '../services.ts';

export type MessagesNeeds = Pick<
  Services,
  'store' | 'storage' | 'intake' | 'rooms' | 'rules' | 'delivery' | 'notices' | 'live' | 'now' | 'log'
>;
