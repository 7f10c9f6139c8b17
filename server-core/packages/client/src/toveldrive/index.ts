/** Sealed copies of an account's data on the distributed drive. Loads nothing of a client. */
export * from './backup.ts';
export {
  type ChunkFetch,
  type ChunkTransport,
  nodeTransport,
  type PutStat,
  SilentBases,
  type TransportOptions,
} from './node-transport.ts';
export { backupJSONToNodes, restoreJSONFromNodes } from './over-nodes.ts';
