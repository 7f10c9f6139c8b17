/** Where standalone UDP call nodes report that they live. */
import { type Fields, UDP_ANNOUNCE_PATH } from '@tarvesk/wire';
import { UDP_NODE_TTL, type UdpFleet } from '../../calls/index.ts';
import { deed, type Route } from '../route.ts';

export const udpAnnounceRoutes = (fleet: Pick<UdpFleet, 'announce'>): Route[] => [
  deed(UDP_ANNOUNCE_PATH, 'open', async ({ address, body }) => {
    // An unreadable body counts as an empty one, which the token check refuses.
    const fields = await body().catch((): Fields => ({}));
    fleet.announce(fields, address);
    return { ttlSec: UDP_NODE_TTL / 1000 };
  }),
];
