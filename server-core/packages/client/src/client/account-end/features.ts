/** The features of this folder. */
import { deletion } from './deletion.ts';
import { legacy } from './legacy.ts';

export const accountEndFeatures = [deletion, legacy] as const;
