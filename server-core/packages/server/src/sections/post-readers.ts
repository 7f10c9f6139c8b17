/** Who may see which posts of a room's journal: pages, events and counts all ask here. */
import { canReadSec } from '@tarvesk/client/room-rights';
import type { RoomRecord } from '../rooms/index.ts';
import { readersOf } from './readers.ts';

/** Where a post stands in the journal. */
export interface PostPlace {
  readonly seq: number;
  readonly sec?: string | null | undefined;
}

/** The place of messages that are older than the group's journal. */
export const BEFORE_JOURNAL: PostPlace = { seq: 0 };

/** The position after which a member sees posts. 0 unless he joined while history was hidden. */
export const floorOf = ({ gk, historyVisible, gkJoin }: RoomRecord, user: string): number =>
  gk && historyVisible === false && gkJoin && Object.hasOwn(gkJoin, user) ? (gkJoin[user] ?? 0) : 0;

function isInHisTime(room: RoomRecord, user: string, { seq }: PostPlace): boolean {
  const floor = floorOf(room, user);
  return floor === 0 || seq > floor;
}

/** Says of many posts which ones the participant sees. Each section's rule is read only once. */
export function sightOf(room: RoomRecord, user: string): (post: PostPlace) => boolean {
  const sections = new Map<string, boolean>();
  return (post) => {
    if (!isInHisTime(room, user, post)) return false;
    if (!post.sec) return true;
    const reads = sections.get(post.sec) ?? canReadSec(room, post.sec, user);
    sections.set(post.sec, reads);
    return reads;
  };
}

export const seesPost = (room: RoomRecord, user: string, post: PostPlace): boolean =>
  sightOf(room, user)(post);

/** Whether every participant sees the post, so that nobody has to be checked one by one. */
export const isForAll = ({ gkJoin = {} }: RoomRecord, { seq, sec }: PostPlace): boolean =>
  !sec && Object.values(gkJoin).every((floor) => floor < seq);

export const seesAllPosts = (room: RoomRecord, user: string): boolean =>
  floorOf(room, user) === 0 && (room.sections ?? []).every(({ id }) => canReadSec(room, id, user));

export const postReaders = (room: RoomRecord, post: PostPlace): string[] =>
  readersOf(room, post.sec).filter((user) => isInHisTime(room, user, post));
