/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { rekeySignals } from './rekey.ts';
import { sessionRepair } from './sessions.ts';

export const repairFeatures: readonly Feature[] = [rekeySignals, sessionRepair];
