/** The branches of a room's journal: their tree, who reads and who writes in them, and when their keys are due. */
export {
  canReadSec,
  isSecOwner,
  secById,
  secCommentsOn,
  secList,
  secOpen,
  secOwnersOf,
  secPostAllowed,
  sectionsOn,
  sectionsSupported,
} from '@tarvesk/client/room-rights';
export { cleanMeta } from './clean.ts';
export * from './edit.ts';
export * from './post-readers.ts';
export * from './readers.ts';
export type * from './types.ts';
export * from './view.ts';
