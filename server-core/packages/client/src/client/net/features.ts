/** The features of this folder. */
import { outbox } from './outbox.ts';
import { requests } from './requests.ts';
import { serverClock } from './server-clock.ts';
import { timeouts } from './timeouts.ts';

export const netFeatures = [outbox, requests, timeouts, serverClock] as const;
