/** The route by which the nodes of this server's cluster send each other signed messages. */
import { CLUSTER_PATH } from '@tarvesk/wire';
import { post, Reply, type Route, refuse } from '../http/route.ts';
import type { ClusterManager } from './manager.ts';

export const clusterRoutes = (cluster: Pick<ClusterManager, 'enabled' | 'handleNodeMessage'>): Route[] => [
  post(CLUSTER_PATH, 'open', async ({ rawBody }) => {
    if (!cluster.enabled) return refuse(404, 'cluster off');
    const verdict = cluster.handleNodeMessage((await rawBody()).toString('utf8'));
    return verdict.ok ? verdict : new Reply(400, verdict);
  }),
];
