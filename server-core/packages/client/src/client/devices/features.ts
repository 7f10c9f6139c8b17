/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { keyPinning } from './key-pinning.ts';
import { deviceLists } from './list.ts';
import { deviceManifest } from './manifest.ts';
import { publishing } from './publish.ts';

export const devicesFeatures: readonly Feature[] = [deviceLists, deviceManifest, keyPinning, publishing];
