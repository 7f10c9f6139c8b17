/** The features of this folder. */
import { backup } from './backup.ts';
import { keyring } from './keyring.ts';
import { receiving } from './receive.ts';
import { keyRequests } from './requests.ts';
import { rotation } from './rotation.ts';
import { sharing } from './share.ts';
import { start } from './start.ts';
import { waitingEnvelopes } from './waiting.ts';

export const epochFeatures = [
  keyring,
  rotation,
  sharing,
  receiving,
  keyRequests,
  waitingEnvelopes,
  backup,
  start,
] as const;
