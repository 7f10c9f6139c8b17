/** The features of this folder. */
import { decoder } from './decode.ts';
import { toEvent } from './to-event.ts';

export const inboundFeatures = [decoder, toEvent] as const;
