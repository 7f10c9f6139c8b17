/** The features of this folder. */
import { area } from '../area.ts';
import { backup } from './backup.ts';
import { keyring } from './keyring.ts';
import { receiving } from './receive.ts';
import { keyRequests } from './requests.ts';
import { rotation } from './rotation.ts';
import { sharing } from './share.ts';
import { start } from './start.ts';
import { waitingEnvelopes } from './waiting.ts';

export const epochFeatures = [
  area('epoch', {
    inner: [backup, keyring, receiving, keyRequests, rotation, sharing, start, waitingEnvelopes],
  }),
] as const;
