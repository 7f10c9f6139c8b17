/** Notices when an operation takes from somebody the right to read a closed section. Its key is then due. */
import { closedReadersSnapshot, markStaleAfter } from '../sections/index.ts';
import type { RoomOpContext, RoomOpNeeds, RoomOpResult } from './context.ts';

const SEC_SHRINK_OPS: ReadonlySet<string> = new Set([
  'role',
  'transfer',
  'kick',
  'ban',
  'leave',
  'sec-update',
]);

export const createSectionKeysDue =
  ({ store }: RoomOpNeeds) =>
  (op: string, context: RoomOpContext, run: (context: RoomOpContext) => RoomOpResult): RoomOpResult => {
    const { room: before } = context;
    if (!SEC_SHRINK_OPS.has(op) || !before.sections?.length) return run(context);

    const readers = closedReadersSnapshot(before);
    const result = run(context);
    const room = result.status === 200 ? store.getRoom(before.id) : null;
    if (!room || !markStaleAfter(room, readers)) return result;
    const view = context.save(room);
    const showsRoom = 'id' in result.data && result.data.id === room.id;
    return showsRoom ? { ...result, data: view } : result;
  };
