/** Tells users that a journal post is gone, or out of their sight: also those whose devices are away. */

import { tryEach } from '@tarvesk/basics';
import type { RoomOpContext, RoomOpNeeds } from '../context.ts';

const AT_ONCE = 8;

interface Deleted extends Pick<RoomOpContext, 'after'> {
  readonly roomId: string;
  readonly msgId: string;
}

/** To be called inside the change: the notices for users of this server are then as safe as the deletion itself. */
export function tellDeleted(
  { store, rules, live, notices }: RoomOpNeeds,
  { roomId, msgId, after }: Deleted,
  users: readonly string[],
): void {
  const away = users.filter((user) => !rules.isLocal(user));
  for (const user of users.filter(rules.isLocal)) {
    const qid = store.pushDeletion(user, { msgId, roomId });
    after(() => live.notifyEvent(user, { type: 'delete', msgId, roomId, qid }));
  }
  after(() => tryEach(away, AT_ONCE, (user) => notices.routeDeletion(user, { msgId, roomId })));
}
