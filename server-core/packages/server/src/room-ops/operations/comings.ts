/** Who comes into a room and goes out of it. After a restore devices say it again, in any order: the latest word counts. */
import { CHANGED_MEANWHILE, numberOr } from '@tarvesk/wire';
import { type RoomRecord, withEntry } from '../../rooms/index.ts';
import { restoredAt } from '../../store/index.ts';
import { change, type RoomChange, type RoomOperation, type RoomOpNeeds, refuse } from '../context.ts';
import { targetOf } from './target.ts';

type Needs = Pick<RoomOpNeeds, 'store' | 'now'>;
type Word = 'join' | 'leave' | 'invite' | 'kick' | 'ban';

/** Every operation reads and writes the whole record. */
const MAX = 1000;

/** When he came or went. */
export const cameOrWentAt = (store: Needs['store'], { id, comings }: RoomRecord, user: string): number =>
  comings?.[user] ?? store.memberSince(id, user);

export const coming = ({ store, now }: Needs, word: Word, run: RoomChange['run']): RoomOperation =>
  change((context) => {
    const { room, me, isPart, params } = context;
    const user = word === 'join' || word === 'leave' ? me : targetOf(params.userId);
    const at = Math.min(numberOr(params.madeAt, now()), now());
    if (params.madeAt && at < cameOrWentAt(store, room, user))
      return refuse(409, 'С тех пор это изменили', CHANGED_MEANWHILE);
    // Whom only a restore has let in can't say himself that he came later.
    const isProven = user !== me || !isPart || word === 'leave';
    if (isProven && restoredAt(store) > 0)
      room.comings = Object.fromEntries(Object.entries(withEntry(room.comings, user, at)).slice(-MAX));
    return run(context);
  });
