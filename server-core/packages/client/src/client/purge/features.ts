/** The features of this folder. */
import { erasing } from './erasing.ts';
import { leftovers } from './leftovers.ts';
import { purgeMarks } from './marks.ts';

export const purgeFeatures = [purgeMarks, erasing, leftovers] as const;
