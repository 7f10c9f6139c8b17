/** Where a device names the address that wakes it. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route } from '../route.ts';

export const pushRegisterRoutes = ({ pushWake: { registerPush } }: Pick<Services, 'pushWake'>): Route[] => [
  post('push/register', 'user', async ({ userId, body }) => {
    const fields = await body();
    const endpoint = typeof fields.endpoint === 'string' ? fields.endpoint.trim() : '';
    registerPush(userId, asText(fields.deviceId), endpoint);
    return { ok: true, registered: endpoint !== '' };
  }),
];
