/** A private group can have a password that only its members' apps know. Members who forget it ask for help here. */
import { asText } from '@tarvesk/wire';
import { canManage, entryOf, type RoomRecord, takesPart, withEntry } from '../../rooms/index.ts';
import { type LockRequest, lockOn } from '../../sections/index.ts';
import { change, NOT_IN, ok, type RoomOpContext, type RoomOps, refuse } from '../context.ts';

const LOCK_REQ_MAX = 50;
const LOCK_OFF = refuse(400, 'Пароль на группу не включён');

const requestsOfOthers = ({ lockReqs }: RoomRecord, user: string): LockRequest[] =>
  (lockReqs ?? []).filter(({ userId }) => userId !== user);

export const lockOps: RoomOps = ({ events, now }) => {
  function saved({ after, save }: RoomOpContext, tell: () => void, reply: object = {}) {
    after(tell);
    save();
    return ok({ ok: true, ...reply });
  }

  return {
    'lock-req': change((context) => {
      const { room, me, isPart, params } = context;
      if (!lockOn(room)) return LOCK_OFF;
      if (!isPart) return NOT_IN;
      const appPw = Boolean(params.appPw);
      room.lockReqs = [...requestsOfOthers(room, me), { userId: me, at: now(), appPw }].slice(-LOCK_REQ_MAX);
      const managers = new Set([room.owner, ...room.admins]);
      managers.delete(me);
      const event = { type: 'group-lock-req' as const, roomId: room.id, from: me, appPw };
      return saved(context, () => events.notifyUsers(room, managers, event));
    }),

    'lock-reset': change((context) => {
      const { room, me, params } = context;
      if (!canManage(room, me)) return refuse(403, 'Сбросить пароль группы может владелец или админ');
      if (!lockOn(room)) return LOCK_OFF;
      const user = asText(params.userId);
      if (!takesPart(room, user)) return refuse(400, 'Пользователь не состоит в группе');
      const seq = (entryOf(room.lockReset, user) ?? 0) + 1;
      room.lockReset = withEntry(room.lockReset, user, seq);
      room.lockReqs = requestsOfOthers(room, user);
      const event = { type: 'group-lock-reset' as const, roomId: room.id, seq, by: me };
      return saved(context, () => events.notifyUser(room, user, event), { seq });
    }),

    'lock-req-dismiss': change((context) => {
      const { room, me, params } = context;
      if (!canManage(room, me)) return refuse(403, 'Только владелец или админ');
      room.lockReqs = requestsOfOthers(room, asText(params.userId));
      return saved(context, () => {});
    }),
  };
};
