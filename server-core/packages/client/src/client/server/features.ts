/** The features of this folder. */
import { cluster } from './cluster.ts';
import { secureAddress } from './resolve.ts';

export const serverFeatures = [cluster, secureAddress] as const;
