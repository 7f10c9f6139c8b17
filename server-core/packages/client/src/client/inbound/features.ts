/** The features of this folder. */
import { area } from '../area.ts';
import { decoder } from './decode.ts';
import { toEvent } from './to-event.ts';

export const inboundFeatures = [area('inbound', { inner: [decoder, toEvent] })] as const;
