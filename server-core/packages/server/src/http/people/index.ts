/** What a sender needs to know of people before it encrypts, and what apps show of them. */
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
