/** Sealed copies of an account's data on the distributed drive. Loads nothing of a client. */
export * from './backup.ts';
export type { ChunkFetch, ChunkTransport, PutStat } from './node-transport.ts';
export { backupJSONToNodes, nodeTransport, restoreJSONFromNodes } from './over-nodes.ts';
