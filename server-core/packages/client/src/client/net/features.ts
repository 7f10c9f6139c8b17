/** The features of this folder. */
import { requests } from './requests.ts';
import { serverClock } from './server-clock.ts';
import { timeouts } from './timeouts.ts';

export const netFeatures = [requests, timeouts, serverClock] as const;
