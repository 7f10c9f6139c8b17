/** What a sender needs to know of people before it encrypts, and what apps show of them. */
import type { PeerStateNeeds } from '../../accounts/peer-states.ts';
import type { Route } from '../route.ts';
import { type BundleNeeds, bundleRoutes } from './bundle.ts';
import { deviceManifestRoutes } from './device-manifest.ts';
import { type DevicesNeeds, devicesRoutes } from './devices.ts';
import { peerStateRoutes } from './peer-states.ts';
import { profileRoutes } from './profile.ts';

type Needs = BundleNeeds & DevicesNeeds & PeerStateNeeds;

export const peopleRoutes = (services: Needs): Route[] => [
  ...bundleRoutes(services),
  ...peerStateRoutes(services),
  ...devicesRoutes(services),
  ...deviceManifestRoutes(services),
  ...profileRoutes(services),
];
