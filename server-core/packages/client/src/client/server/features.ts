/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { cluster } from './cluster.ts';
import { secureAddress } from './resolve.ts';

export const serverFeatures: readonly Feature[] = [cluster, secureAddress];
