/** The features of this folder. */
import { area } from '../area.ts';
import { sessionRepair } from './rebuild.ts';
import { rekeySignals } from './rekey.ts';

export const repairFeatures = [area('repair', { open: [sessionRepair], inner: [rekeySignals] })] as const;
