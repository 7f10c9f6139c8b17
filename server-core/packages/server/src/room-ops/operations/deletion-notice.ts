/** Tells users that a post is gone, or that they no longer see it. Devices that are off hear it later. */
import { inChunks, tryEach } from '@tarvesk/basics';
import { turnOfRoom } from '@tarvesk/service/shared-loop';
import { homeOf } from '@tarvesk/wire';
import { participantsOf } from '../../rooms/index.ts';
import type { RemovedPost } from '../../store/index.ts';
import type { RoomOpContext, RoomOpNeeds } from '../context.ts';

const AWAY_AT_ONCE = 8;
/** Users who get their notices in one step: thousands at once would hold up everybody. */
const USERS_A_STEP = 200;
const IDS_AN_EVENT = 500;

interface Deleted extends Pick<RoomOpContext, 'after'> {
  readonly roomId: string;
  readonly msgId: string;
  /** The post is deleted for everybody, with its files. Otherwise the users just don't see it any more. */
  readonly gone?: true;
}

/**
 * Tells other homeservers that posts or comments are deleted, since they have files of them. One user of each
 * homeserver is told, an author or a participant. With `before`, all posts before that number have outlived their time,
 * and all participants are told.
 */
export function tellHomes(
  { events, rules }: Pick<RoomOpNeeds, 'events' | 'rules'>,
  { room, after }: Pick<RoomOpContext, 'room' | 'after'>,
  removed: readonly RemovedPost[],
  before = 0,
): void {
  const participants = participantsOf(room);
  const authors = removed.flatMap(({ author }) => author || []);
  const away = [...authors, ...participants].filter((user) => !rules.isLocal(user));
  const homes = new Map(away.map((user) => [homeOf(user), user])).values();
  const people = new Set(before > 0 ? [...participants, ...homes] : homes);
  const msgIds = removed.flatMap(({ msgId }) => msgId || []);
  for (const some of inChunks(msgIds, IDS_AN_EVENT))
    after(() =>
      events.notifyUsers(room, people, { type: 'room-pruned', roomId: room.id, before, msgIds: some }),
    );
}

type Needs = Pick<RoomOpNeeds, 'store' | 'rules' | 'live' | 'notices'>;

/** Tells users that a post is deleted. Call it inside the change: it notes who is to be told, in case of a crash. */
export function tellDeleted(needs: Needs, { after, ...about }: Deleted, users: readonly string[]): void {
  const id = needs.store.oweDeletion({ ...about, users });
  after(() => tellAll(needs, id, about, users));
}

async function tellAll(
  { store, rules, live, notices }: Needs,
  id: number,
  about: Omit<Deleted, 'after'>,
  users: readonly string[],
): Promise<void> {
  const { gone: _, ...notice } = about;
  for (const some of inChunks(users.filter(rules.isLocal), USERS_A_STEP)) {
    const records = store._tx(() => some.map((user) => [user, store.pushDeletion(user, notice)] as const));
    for (const [user, qid] of records) live.notifyEvent(user, { type: 'delete', ...notice, qid });
    await turnOfRoom([about.roomId]);
  }
  const away = users.filter((user) => !rules.isLocal(user));
  await tryEach(away, AWAY_AT_ONCE, (user) => notices.routeDeletion(user, about));
  store.settleDeletion(id);
}

/** Tells the people who had not heard of a deletion yet when the server ended. */
export async function tellOwedDeletions(needs: Needs): Promise<void> {
  for (const { id, users, ...about } of needs.store.owedDeletions()) await tellAll(needs, id, about, users);
}
