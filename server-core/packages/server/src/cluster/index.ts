/** Several nodes that serve one domain side by side. */
export { createClusterManager } from './manager.ts';
export { clusterRoutes } from './route.ts';
export type * from './types.ts';
