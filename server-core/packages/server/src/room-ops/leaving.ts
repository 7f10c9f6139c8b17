/** Going out of a room of another homeserver: the user is out at once, also when that one is silent for long, or gone for good. */
import { joinedByName } from '@tarvesk/basics';
import { fieldsOf, homeOf, isRoomId } from '@tarvesk/wire';
import { ok, type RoomOpNeeds, type RoomOpResult, refuse } from './context.ts';
import type { createForwarding } from './forward.ts';

const PATIENCE_MS = 5000;

export function createLeaving(
  { store, live }: Pick<RoomOpNeeds, 'store' | 'live'>,
  forward: ReturnType<typeof createForwarding>,
) {
  /** A home that comes back sends much at once. */
  const once = joinedByName<void>();

  async function askOut(me: string, roomId: string): Promise<void> {
    const request = { op: 'leave', me, roomId, devicesKnow: true };
    const { status, data } = await forward(homeOf(roomId), request, PATIENCE_MS);
    const { ok, error } = fieldsOf(data);
    // Anything else may come from a page that stands at its address.
    const isKnown = (status === 200 && ok === true) || (status === 404 && typeof error === 'string');
    if (isKnown && store.hasLeftAwayRoom(me, roomId)) store.forgetAwayRoom(me, roomId);
  }
  const tellHome = (me: string, roomId: string) => once(`${me} ${roomId}`, () => askOut(me, roomId));

  return {
    async leaveAway(me: string, roomId: unknown): Promise<RoomOpResult> {
      if (!isRoomId(roomId)) return refuse(404, 'Комната не найдена');
      const wasIn = store.isInAwayRoom(me, roomId);
      store.quitAwayRoom(me, roomId);
      // For the other own devices.
      if (wasIn) live.notifyEvent(me, { type: 'kicked', roomId, ban: false });
      await tellHome(me, roomId);
      return ok();
    },
    /** To be awaited before he enters a room again: a leaving that is still on its way would take him out once more. */
    async leftBefore(me: string, roomId: string): Promise<void> {
      if (store.hasLeftAwayRoom(me, roomId)) await tellHome(me, roomId);
    },
    /** What a room's home sends to who has left has it told so once more. False for everybody else. */
    turnAway(userId: string, roomId: string): boolean {
      const hasLeft = store.hasLeftAwayRoom(userId, roomId);
      if (hasLeft) void tellHome(userId, roomId);
      return hasLeft;
    },
  };
}
