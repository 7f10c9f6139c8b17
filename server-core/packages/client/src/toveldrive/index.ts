/** Sealed copies of an account's data on the distributed drive. Works without a client object. */
export * from './backup.ts';
export type { ChunkFetch, ChunkTransport, PutStat } from './node-transport.ts';
export { backupJSONToNodes, nodeTransport, restoreJSONFromNodes } from './over-nodes.ts';
