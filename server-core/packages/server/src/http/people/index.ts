/** What a sender needs to know of people before it encrypts, and what apps show of them. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { bundleRoutes } from './bundle.ts';
import { devicesRoutes } from './devices.ts';
import { peerStateRoutes } from './peer-states.ts';
import { profileRoutes } from './profile.ts';

type Needs = Pick<Services, 'store' | 'rules' | 'delivery' | 'federation' | 'live' | 'pushWake' | 'now'>;

export const peopleRoutes = (services: Needs): Route[] => [
  ...bundleRoutes(services),
  ...peerStateRoutes(services),
  ...devicesRoutes(services),
  ...profileRoutes(services),
];
