/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { lifecycle } from './lifecycle.ts';
import { seenEnvelopes } from './seen.ts';

export const stateFeatures: readonly Feature[] = [lifecycle, seenEnvelopes];
