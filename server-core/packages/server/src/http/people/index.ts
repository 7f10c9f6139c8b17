/** Routes for the keys and devices of people to whom somebody writes, and for what apps show of people. */
import type { Routes } from '../route.ts';
import { bundleRoutes } from './bundle.ts';
import { devicesRoutes } from './devices.ts';
import { peerStateRoutes } from './peer-states.ts';
import { profileRoutes } from './profile.ts';

export const peopleRoutes: Routes = (services) => [
  ...bundleRoutes(services),
  ...peerStateRoutes(services),
  ...devicesRoutes(services),
  ...profileRoutes(services),
];
