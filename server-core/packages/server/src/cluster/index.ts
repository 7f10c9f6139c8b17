/** Several nodes that serve one domain side by side. */
export { type ClusterManager, createClusterManager } from './manager.ts';
export { clusterRoutes } from './route.ts';
