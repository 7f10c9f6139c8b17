/** The features of this folder. */
import { keyPinning } from './key-pinning.ts';
import { deviceLists } from './list.ts';
import { deviceManifest } from './manifest.ts';
import { publishing } from './publish.ts';

export const devicesFeatures = [deviceLists, deviceManifest, keyPinning, publishing] as const;
