/** Where a user's signed device list is stored. */
import { createDeviceManifests } from '../../accounts/device-manifest.ts';
import type { Services } from '../../services.ts';
import { post, type Route } from '../route.ts';

export function deviceManifestRoutes(services: Pick<Services, 'store' | 'delivery' | 'now'>): Route[] {
  const manifests = createDeviceManifests(services);
  return [
    post('devices/manifest', 'user', async ({ userId, body }) => {
      manifests.save(userId, await body());
      return { ok: true };
    }),
  ];
}
