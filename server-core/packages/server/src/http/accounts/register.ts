/** Where new accounts are made. */
import { createRegistration } from '../../accounts/registration.ts';
import type { Services } from '../../services.ts';
import { post, type Route } from '../route.ts';

export function registerRoutes(services: Pick<Services, 'cfg' | 'store' | 'rules'>): Route[] {
  const register = createRegistration(services);
  return [post('register', 'open', async ({ body }) => ({ ok: true, ...(await register(await body())) }))];
}
