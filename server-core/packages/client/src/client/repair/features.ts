/** The features of this folder. */
import { rekeySignals } from './rekey.ts';
import { sessionRepair } from './sessions.ts';

export const repairFeatures = [rekeySignals, sessionRepair] as const;
