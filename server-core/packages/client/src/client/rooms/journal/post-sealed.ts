/** Repeats a post whose room has changed its keys or sections meanwhile. */
import { nonEmpty } from '@tarvesk/wire';
import { codeOf, RequestError, statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';

const RETRIES = 2;

/**
 * `post` seals the content for the room as it is now, and for `sec`: where the text was moved since, the homeserver's
 * refusal names the section that it lies in.
 */
export async function postSealed<Result>(
  c: Pick<Client, 'getRoom'>,
  room: RoomView,
  sec: string | null,
  post: (room: RoomView, sec: string | null) => Promise<Result>,
): Promise<Result> {
  let [view, section] = [room, sec];
  for (let retries = 0; ; retries++) {
    try {
      return await post(view, section);
    } catch (error) {
      // Without a code it is not about keys: the id of the text is taken.
      const isOtherKey = statusOf(error) === 409 && codeOf(error) !== undefined;
      if (!isOtherKey || retries === RETRIES) throw error;
      if (error instanceof RequestError && error.sec !== undefined) section = nonEmpty(error.sec);
      view = await c.getRoom(room.id);
    }
  }
}
