/** Where standalone UDP call nodes report that they live. */

import type { Fields } from '@tarvesk/wire';
import { UDP_ANNOUNCE_PATH } from '@tarvesk/wire';
import { UDP_NODE_TTL, type UdpFleet } from '../../calls/index.ts';
import type { Services } from '../../services.ts';
import { post, type Route } from '../route.ts';

export const udpAnnounceRoutes = (
  { rules: { clientIp } }: Pick<Services, 'rules'>,
  fleet: Pick<UdpFleet, 'announce'>,
): Route[] => [
  post(UDP_ANNOUNCE_PATH, 'open', async ({ req, body }) => {
    // An unreadable body counts as an empty one, which the token check refuses.
    const fields = await body().catch((): Fields => ({}));
    fleet.announce(fields, clientIp(req));
    return { ok: true, ttlSec: UDP_NODE_TTL / 1000 };
  }),
];
