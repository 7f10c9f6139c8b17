/** The features of this folder. */
import { area } from '../area.ts';
import { keyPinning } from './key-pinning.ts';
import { deviceLists } from './list.ts';
import { deviceManifest } from './manifest.ts';
import { publishing } from './publish.ts';
import { handshakeSenders } from './senders.ts';

export const devicesFeatures = [
  area('devices', { open: [keyPinning, deviceLists, deviceManifest, publishing], inner: [handshakeSenders] }),
] as const;
