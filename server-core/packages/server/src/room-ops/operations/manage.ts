/** What owner and admins change: the settings, who has which role, and who stays out. */
import { AppError } from '@tarvesk/basics';
import { asText, CHANGED_MEANWHILE, fieldsOf, numberOr, type RealtimeFrame } from '@tarvesk/wire';
import {
  ban,
  kick,
  type RoomRecord,
  setMemberTag,
  setReadOnly,
  setRole,
  setRoomSettings,
  transferOwner,
  unban,
  withEntry,
} from '../../rooms/index.ts';
import { wasUndone } from '../../store/index.ts';
import {
  change,
  fromModel,
  ok,
  type RoomChange,
  type RoomOpContext,
  type RoomOperation,
  type RoomOps,
  read,
  refuse,
} from '../context.ts';
import { cameOrWentAt, coming } from './comings.ts';
import { targetOf } from './target.ts';

/** Events for single users, told before everybody hears of the room's new state. */
type Told = readonly (readonly [user: string, event: RealtimeFrame])[];

export const manageOps: RoomOps = ({ store, events, registry, now }) => {
  function saved({ after, save }: RoomOpContext, told: Told = []) {
    for (const [user, event] of told)
      after(() => events.notifyUser(user, event, { durable: event.type === 'kicked' }));
    return ok(save());
  }

  /** A change of one user's standing. */
  const onUser = (
    apply: (context: RoomOpContext, target: string) => RoomRecord,
    tell: (context: RoomOpContext, target: string) => Told = () => [],
    operation: (run: RoomChange['run']) => RoomOperation = change,
  ): RoomOperation =>
    operation((context) => {
      const target = targetOf(context.params.userId);
      fromModel(403, () => apply(context, target));
      return saved(context, tell(context, target));
    });

  const removed =
    (forGood: boolean) =>
    ({ room }: RoomOpContext, target: string): Told => {
      store.forgetInvite(target, room.id);
      return [[target, { type: 'kicked', roomId: room.id, ban: forGood }]];
    };

  return {
    settings: change((context) => {
      const { room, me, params, after } = context;
      const wasPublic = room.privacy === 'public';
      const known = room.privacyAt ?? 0;
      const settings = fieldsOf(params.settings);
      fromModel(403, () => setRoomSettings(room, me, settings));
      const isPublic = room.privacy === 'public';
      if (settings.privacy) room.privacyAt = numberOr(params.madeAt, now());
      // Said again after a restore it opens only what an older word, said again as well, has closed: there may be a later one.
      const isLeft = isPublic && !wasPublic && !wasUndone(store, known);
      if (params.madeAt && (isLeft || Number(params.madeAt) < known))
        return refuse(409, 'С тех пор это изменили', CHANGED_MEANWHILE);
      // Only a public channel's key is held here.
      if (room.type === 'channel' && !isPublic) store.clearChannelSecrets(room.id);
      if (wasPublic || isPublic) after(() => registry.registryPublishRoom(room));
      return saved(context);
    }),

    role: onUser(
      ({ room, me, params }, target) => {
        const { role, madeAt } = params;
        const known = room.rolesAt?.[target] ?? 0;
        const gives = role !== 'member' && !room.admins.includes(target);
        // Said again after a restore it takes no later rights, and gives only what an older word, said again as well, has taken.
        if (madeAt && (Number(madeAt) < known || (gives && !wasUndone(store, known))))
          throw new AppError('После восстановления права даются заново');
        const at = madeAt || role !== 'member' ? numberOr(madeAt, now()) : undefined;
        room.rolesAt = withEntry(room.rolesAt, target, at);
        return setRole(room, me, target, role);
      },
      ({ room, params }, target) => [[target, { type: 'role', roomId: room.id, role: asText(params.role) }]],
    ),

    transfer: change((context) => {
      const { room, me, params } = context;
      const newOwner = targetOf(params.newOwner);
      fromModel(403, () => transferOwner(room, me, newOwner, now()));
      const role = room.type === 'channel' ? 'subscriber' : 'member';
      return saved(context, [
        [newOwner, { type: 'owner', roomId: room.id }],
        [me, { type: 'role', roomId: room.id, role }],
      ]);
    }),

    kick: onUser(
      ({ room, me }, target) => kick(room, me, target),
      removed(false),
      (run) => coming({ store, now }, 'kick', run),
    ),
    ban: onUser(
      ({ room, me }, target) => ban(room, me, target),
      removed(true),
      (run) => coming({ store, now }, 'ban', run),
    ),
    /** Whether a member whom the caller had removed at that time is in again only because of a restore. */
    'removal-undone': read(({ room, isPart, params }) => {
      const since = cameOrWentAt(store, room, targetOf(params.userId));
      return ok({ undone: isPart && since < Number(params.at) && wasUndone(store, params.at) });
    }),
    unban: onUser(({ room, me }, target) => unban(room, me, target)),
    tag: onUser(({ room, me, params }, target) => setMemberTag(room, me, target, params.tag)),

    readonly: change((context) => {
      const { room, me, params } = context;
      fromModel(403, () => setReadOnly(room, me, params.readOnly));
      return saved(context);
    }),
  };
};
