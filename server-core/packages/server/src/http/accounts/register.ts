/** Where new accounts are made. */
import { createRegistration, type RegistrationNeeds } from '../../accounts/registration.ts';
import { post, type Route } from '../route.ts';

export function registerRoutes(services: RegistrationNeeds): Route[] {
  const register = createRegistration(services);
  return [
    post('register', 'open', async ({ address, body }) => ({
      ok: true,
      ...(await register(await body(), address)),
    })),
  ];
}
