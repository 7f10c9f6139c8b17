/** The route by which UDP call nodes report that they are running. */
import { type Fields, UDP_ANNOUNCE_PATH } from '@tarvesk/wire';
import { UDP_NODE_TTL, type UdpFleet } from '../../calls/index.ts';
import { deed, type Route } from '../route.ts';

export const udpAnnounceRoutes = (fleet: Pick<UdpFleet, 'announce'>): Route[] => [
  deed(UDP_ANNOUNCE_PATH, 'open', async ({ address, body }) => {
    // An unreadable body counts as empty, and is refused since it has no token.
    const fields = await body().catch((): Fields => ({}));
    fleet.announce(fields, address);
    return { ttlSec: UDP_NODE_TTL / 1000 };
  }),
];
