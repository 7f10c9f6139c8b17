/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { backup } from './backup.ts';
import { keyring } from './keyring.ts';
import { receiving } from './receive.ts';
import { keyRequests } from './requests.ts';
import { rotation } from './rotation.ts';
import { sharing } from './share.ts';
import { start } from './start.ts';
import type { EpochKeys } from './types.ts';
import { waitingEnvelopes } from './waiting.ts';

const epochKeys = (c: Client): { epoch: EpochKeys } => ({
  epoch: {
    ...backup(c),
    ...keyring(c),
    ...receiving(c),
    ...keyRequests(c),
    ...rotation(c),
    ...sharing(c),
    ...start(c),
    ...waitingEnvelopes(c),
  },
});

export const epochFeatures = [epochKeys] as const;
