/** The features of this folder. */
import { giving } from './giving.ts';
import { giftLists } from './lists.ts';
import { giftMedia } from './media.ts';

export const giftsFeatures = [giving, giftLists, giftMedia] as const;
