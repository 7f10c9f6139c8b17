/** Sets after which time the room's posts are deleted, at most what the administrator allows. */
import { clampRetention, isValidRetention } from '../../retention.ts';
import { canManage } from '../../rooms/index.ts';
import { change, ok, type RoomOps, refuse } from '../context.ts';

export const retentionOps: RoomOps = ({ cfg }) => ({
  retention: change(({ room, me, params, save }) => {
    if (!canManage(room, me)) return refuse(403, 'Менять срок хранения может владелец или админ');
    const requested = params.retention;
    if (!isValidRetention(requested)) return refuse(400, 'Недопустимый срок');
    const adminMax = cfg.historyRetention;
    const effective = clampRetention(requested, adminMax);
    save(Object.assign(room, { retention: effective }));
    return ok({ ok: true, requested, effective, adminMax, clamped: effective !== requested });
  }),
});
