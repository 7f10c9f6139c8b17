/** The way in: registration, login, recovery, and what an account keeps about itself. */
import type { Services } from '../../services.ts';
import type { Route } from '../route.ts';
import { loginRoutes } from './login.ts';
import { passwordRoutes } from './password.ts';
import { privacyRoutes } from './privacy.ts';
import { pushRegisterRoutes } from './push-register.ts';
import { recoveryRoutes } from './recovery.ts';
import { registerRoutes } from './register.ts';
import { vpnLoginRoutes } from './vpn-login.ts';
import { tovelKeyRoutes } from './wallet-key.ts';

type Needs = Pick<
  Services,
  'cfg' | 'store' | 'intake' | 'rules' | 'lockout' | 'presence' | 'live' | 'pushWake' | 'now'
>;

export const accountRoutes = (services: Needs): Route[] => [
  ...registerRoutes(services),
  ...privacyRoutes(services),
  ...pushRegisterRoutes(services),
  ...recoveryRoutes(services),
  ...passwordRoutes(services),
  ...vpnLoginRoutes(services),
  ...loginRoutes(services),
  ...tovelKeyRoutes(services),
];
