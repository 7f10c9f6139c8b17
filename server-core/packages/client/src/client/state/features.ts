/** The features of this folder. */
import { area } from '../area.ts';
import { lifecycle } from './lifecycle.ts';
import { seenEnvelopes } from './seen.ts';

export const stateFeatures = [area('envelopes', { inner: [seenEnvelopes] }), lifecycle] as const;
