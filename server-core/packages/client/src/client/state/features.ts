/** The features of this folder. */
import { lifecycle } from './lifecycle.ts';
import { seenEnvelopes } from './seen.ts';

export const stateFeatures = [lifecycle, seenEnvelopes] as const;
