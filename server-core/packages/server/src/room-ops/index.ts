/** Operations of rooms that live here or elsewhere. */
export type { RoomDispatcher } from './types.ts';
