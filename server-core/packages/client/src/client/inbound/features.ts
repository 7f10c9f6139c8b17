/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { decoder } from './decode.ts';
import { toEvent } from './to-event.ts';
import type { Inbound } from './types.ts';

const inbound = (c: Client): { inbound: Inbound } => ({ inbound: { ...decoder(c), ...toEvent(c) } });

export const inboundFeatures = [inbound] as const;
