/** The features of this folder. */
import { area } from '../area.ts';
import { outbox } from './outbox.ts';
import { requests } from './requests.ts';
import { serverClock } from './server-clock.ts';
import { timeouts } from './timeouts.ts';

export const netFeatures = [
  area('net', { open: [requests, serverClock], inner: [outbox, timeouts] }),
] as const;
