/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { lifecycle } from './lifecycle.ts';
import { seenEnvelopes } from './seen.ts';
import type { SeenEnvelopes } from './types.ts';

const seen = (c: Client): { envelopes: SeenEnvelopes } => ({ envelopes: seenEnvelopes(c) });

export const stateFeatures = [seen, lifecycle] as const;
