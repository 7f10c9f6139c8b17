/** After a restore devices say again, in any order, what it has undone: of all words on one subject the latest counts. */
import { DAY_MS } from '@tarvesk/basics';
import { CHANGED_MEANWHILE, fieldsOf, numberOr } from '@tarvesk/wire';
import { entryOf, isOpenTo, type RoomRecord, withEntry } from '../rooms/index.ts';
import { restoredAt, wasUndone } from '../store/index.ts';
import { Refusal, type RoomOpContext, type RoomOpNeeds } from './context.ts';
import { targetOf } from './operations/target.ts';

/** Every operation reads and writes the whole record. */
const MAX = 1000;

/** So long a device may be off. */
const MAX_WAIT_MS = 30 * DAY_MS;

/** None where the word proves nothing. */
type Subject = readonly [name?: string, givesRights?: boolean];

export const coming = (user: string): string => `in ${user}`;
/** Only managers give it: who was banned could leave and come again, or have a friend invite him. */
export const pardon = (user: string): string => `pardon:${user}`;
/** Whom only a restore has let in can't invite himself once more, or take his own ban back. */
const onOther =
  (nameOf: (user: string) => string) =>
  ({ me, params }: RoomOpContext): Subject => {
    const user = targetOf(params.userId);
    return user === me ? [] : [nameOf(user)];
  };

const SUBJECTS: Readonly<Record<string, (context: RoomOpContext) => Subject>> = {
  // Whom only a restore has let in can't say himself that he came later, unless he could come again.
  join: ({ room, me, isPart, joinToken, params }) =>
    isPart && !(params.madeAt && isOpenTo(room, joinToken)) ? [] : [coming(me)],
  leave: ({ me }) => [coming(me)],
  invite: onOther(coming),
  kick: onOther(coming),
  ban: onOther(pardon),
  unban: onOther(pardon),
  // Who hands a room over may leave it next: nobody there would manage it.
  transfer: () => ['owner'],
  retention: () => ['retention'],
  role({ room, params: { userId, role } }) {
    const user = targetOf(userId);
    return [user, role !== 'member' && !room.admins.includes(user)];
  },
  settings({ room, params }) {
    const { privacy } = fieldsOf(params.settings);
    return privacy ? ['privacy', privacy === 'public' && room.privacy !== 'public'] : [];
  },
};

/** Who came before the first restore stands in the index of members alone. */
export const saidAt = (store: RoomOpNeeds['store'], { id, rolesAt }: RoomRecord, subject: string): number =>
  entryOf(rolesAt, subject) ?? store.memberSince(id, subject.split(' ')[1] ?? '');

/**
 * When somebody is to say once more that he has handed a room on, or invited a newcomer: whoever had given it to him may say so
 * later, and the newcomer sign up again. Ever more seldom, and at last 0: devices whose clocks are behind would wait for any time.
 */
export function askAgainAt(store: RoomOpNeeds['store'], now: number): number {
  const restoredMs = now - restoredAt(store);
  return restoredMs < MAX_WAIT_MS ? now + restoredMs / 4 : 0;
}

/** Dates the word in the room's record, or refuses one that is said again and no longer holds. */
export function noteWord({ store, now }: RoomOpNeeds, op: string, context: RoomOpContext): void {
  const { room, params } = context;
  const [subject, givesRights] = SUBJECTS[op]?.(context) ?? [];
  const at = numberOr(params.madeAt, now());
  if (params.madeAt) {
    const known = subject ? saidAt(store, room, subject) : 0;
    // Rights come back only where an older word, said again as well, has taken them, and a clock that was behind can't tell.
    const mayGive = wasUndone(store, known) && !wasUndone(store, now());
    // What came before the copy the room knows by itself.
    const holds = wasUndone(store, params.madeAt) && at >= known && (mayGive || !givesRights);
    if (!holds) throw new Refusal('С тех пор это изменили', { status: 409, code: CHANGED_MEANWHILE });
  }
  if (!subject || restoredAt(store) === 0) return;
  const dated = withEntry(room.rolesAt, subject, at);
  const subjects = Object.keys(dated);
  // Thousands who come and go push out only each other.
  const oldest = subjects.find((name) => name.startsWith(coming(''))) ?? subjects[0];
  if (oldest && subjects.length > MAX) delete dated[oldest];
  room.rolesAt = dated;
}
