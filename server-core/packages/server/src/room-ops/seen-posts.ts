/** Says which of many posts a reader may see. */
import type { RoomRecord } from '../rooms/index.ts';
import { BEFORE_JOURNAL, seesAllPosts, seesPost } from '../sections/index.ts';
import type { Store } from '../store/index.ts';

export function seenPosts(
  store: Pick<Store, 'postPlaces'>,
  room: RoomRecord,
  user: string,
  msgIds: readonly string[],
): readonly string[] {
  if (seesAllPosts(room, user)) return msgIds;
  const places = store.postPlaces(room.id, msgIds);
  return msgIds.filter((msgId) => seesPost(room, user, places.get(msgId) ?? BEFORE_JOURNAL));
}
