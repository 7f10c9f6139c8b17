/** Who may see which posts of a room's journal. Its pages go by this, and whatever is told or counted of a post. */
import { canReadSec } from '@tarvesk/client/room-rights';
import type { RoomRecord } from '../rooms/index.ts';
import { readersOf } from './readers.ts';

/** Where a post stands in the journal. */
export interface PostPlace {
  readonly seq: number;
  readonly sec?: string | null | undefined;
}

/** Of messages from before the group had a journal. */
export const BEFORE_JOURNAL: PostPlace = { seq: 0 };

/** Where the journal begins for a member who joined while history was hidden. */
export const floorOf = ({ gk, historyVisible, gkJoin }: RoomRecord, user: string): number =>
  gk && historyVisible === false && gkJoin && Object.hasOwn(gkJoin, user) ? (gkJoin[user] ?? 0) : 0;

function isInHisTime(room: RoomRecord, user: string, { seq }: PostPlace): boolean {
  const floor = floorOf(room, user);
  return floor === 0 || seq > floor;
}

/** Of somebody who may read the room's main chat. */
export const seesPost = (room: RoomRecord, user: string, post: PostPlace): boolean =>
  isInHisTime(room, user, post) && (!post.sec || canReadSec(room, post.sec, user));

export const seesAllPosts = (room: RoomRecord, user: string): boolean =>
  floorOf(room, user) === 0 && (room.sections ?? []).every(({ id }) => canReadSec(room, id, user));

export const postReaders = (room: RoomRecord, post: PostPlace): string[] =>
  readersOf(room, post.sec).filter((user) => isInHisTime(room, user, post));
