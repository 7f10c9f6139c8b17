/** The features of this folder. */

import { sessionRepair } from './rebuild.ts';
import { rekeySignals } from './rekey.ts';

export const repairFeatures = [rekeySignals, sessionRepair] as const;
