/** The branches of a room's journal: their tree, who reads and who writes in them, and when their keys are due. */
export {
  canReadSec,
  isSecOwner,
  ruleOpen,
  SEC_DEPTH,
  SEC_ROLES,
  secById,
  secChain,
  secCommentsOn,
  secDepth,
  secList,
  secOpen,
  secOwnersOf,
  secPostAllowed,
  secSubtree,
  sectionsOn,
  sectionsSupported,
  secWriteOwners,
} from '@tarvesk/client/room-rights';
export * from './clean.ts';
export * from './edit.ts';
export * from './readers.ts';
export type * from './types.ts';
export * from './view.ts';
