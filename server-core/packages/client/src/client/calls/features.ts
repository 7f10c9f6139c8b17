/** The features of this folder. */
import { calls } from './calls.ts';

export const callsFeatures = [calls] as const;
