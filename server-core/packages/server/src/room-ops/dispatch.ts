/** The one table of room operations. */
import type { RoomOperation, RoomOpNeeds } from './context.ts';

/** Each group gives its operations by their names on the wire. */
const GROUPS: readonly ((needs: RoomOpNeeds) => Record<string, RoomOperation>)[] = [];

export const operationsOf = (needs: RoomOpNeeds): ReadonlyMap<string, RoomOperation> =>
  new Map(GROUPS.flatMap((group) => Object.entries(group(needs))));
