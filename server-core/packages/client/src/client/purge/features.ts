/** The features of this folder. */
import { area } from '../area.ts';
import { erasing } from './erasing.ts';
import { leftovers } from './leftovers.ts';
import { purgeMarks } from './marks.ts';

export const purgeFeatures = [area('purge', { open: [purgeMarks, erasing] }), leftovers] as const;
