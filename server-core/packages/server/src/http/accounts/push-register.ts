/** Where a device names the address that wakes it. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route, refuse } from '../route.ts';

const MAX_DEVICE_ID = 128;

export const pushRegisterRoutes = ({ pushWake: { registerPush } }: Pick<Services, 'pushWake'>): Route[] => [
  post('push/register', 'user', async ({ userId, body }) => {
    const fields = await body();
    const deviceId = asText(fields.deviceId).trim().slice(0, MAX_DEVICE_ID);
    if (!deviceId) return refuse(400, 'Нужен deviceId');
    const endpoint = typeof fields.endpoint === 'string' ? fields.endpoint.trim() : '';
    registerPush(userId, deviceId, endpoint);
    return { ok: true, registered: endpoint !== '' };
  }),
];
