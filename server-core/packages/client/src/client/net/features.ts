/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { requests } from './requests.ts';
import { serverClock } from './server-clock.ts';
import { timeouts } from './timeouts.ts';

export const netFeatures: readonly Feature[] = [requests, timeouts, serverClock];
