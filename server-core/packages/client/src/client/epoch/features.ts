/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { backup } from './backup.ts';
import { keyring } from './keyring.ts';
import { receiving } from './receive.ts';
import { keyRequests } from './requests.ts';
import { rotation } from './rotation.ts';
import { sharing } from './share.ts';
import { start } from './start.ts';
import { waitingEnvelopes } from './waiting.ts';

export const epochFeatures: readonly Feature[] = [
  keyring,
  rotation,
  sharing,
  receiving,
  keyRequests,
  waitingEnvelopes,
  backup,
  start,
];
