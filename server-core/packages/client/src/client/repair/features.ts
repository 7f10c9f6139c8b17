/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { sessionRepair } from './rebuild.ts';
import { rekeySignals } from './rekey.ts';
import type { SessionRepair } from './types.ts';

function repair(c: Client) {
  const sessions = sessionRepair(c);
  const repair: SessionRepair = { ...sessions.repair, ...rekeySignals(c) };
  return { ...sessions, repair };
}

export const repairFeatures = [repair] as const;
