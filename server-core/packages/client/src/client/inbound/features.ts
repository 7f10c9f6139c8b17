/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { decoder } from './decode.ts';
import { toEvent } from './to-event.ts';

export const inboundFeatures: readonly Feature[] = [decoder, toEvent];
