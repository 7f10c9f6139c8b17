/** The features of this folder. */
import { vpnConnection } from './connection.ts';
import { vpnExit } from './exit.ts';
import { vpnMachines } from './own-machines.ts';

export const vpnFeatures = [vpnConnection, vpnExit, vpnMachines] as const;
