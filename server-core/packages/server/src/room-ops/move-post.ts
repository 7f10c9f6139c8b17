/** Moving a post to another section: the client has sealed it anew with the key that its new readers hold. */
import { asText } from '@tarvesk/wire';
import { canManage } from '../rooms/index.ts';
import { canReadSec, readersOf, secById, secOpen } from '../sections/index.ts';
import { change, ok, type RoomOperation, type RoomOpNeeds, refuse } from './context.ts';
import { tellDeleted } from './deletion-notice.ts';
import { readSealed, sectionKeyRefusal } from './sealed.ts';

const NOT_FOUND = refuse(404, 'Сообщение не найдено');

export const movePostOps = (
  needs: Pick<RoomOpNeeds, 'store' | 'rules' | 'live' | 'notices' | 'events'>,
): Record<string, RoomOperation> => ({
  'channel-move': change(({ room, me, params, after }) => {
    const { store, events } = needs;
    if (!canManage(room, me)) {
      return refuse(403, 'Переносить сообщения между подпапками могут владелец и админы');
    }
    const msgId = asText(params.msgId);
    const found = store.getChannelPost(room.id, msgId);
    if (!found) return NOT_FOUND;
    const sec = asText(params.sec) || null;
    if (sec && !secById(room, sec)) return refuse(404, 'Подпапка не найдена', 'sec-gone');
    const { sec: oldSec, sk: _oldKey, sigEp: _oldSignature, ...kept } = found.post;
    if (!canReadSec(room, oldSec, me) || !canReadSec(room, sec, me)) {
      return refuse(403, 'Нет доступа к подпапке', 'sec-denied');
    }
    const sealed = readSealed(params, 'Слишком большое сообщение');
    const isClosed = sec !== null && !secOpen(room, sec);
    const wrongKey = isClosed ? sectionKeyRefusal(room, sec, params, { whileStale: true }) : null;
    if (wrongKey) return wrongKey;

    const { sigEp } = params;
    const moved = store.replaceChannelPost(room.id, msgId, {
      ...kept,
      ...sealed,
      ...(typeof sigEp === 'number' && Number.isFinite(sigEp) && { sigEp }),
      ...(sec && { sec }),
      ...(isClosed && { sk: 1 as const }),
    });
    if (!moved) return NOT_FOUND;

    const readers = readersOf(room, sec);
    const { post, seq } = moved;
    const event = { type: 'channel-edit', roomId: room.id, msgId, post, moved: true } as const;
    after(() => events.notifyUsers(readers, event));
    const stillSee = new Set(readers);
    const outOfSight = readersOf(room, oldSec).filter((user) => !stillSee.has(user));
    tellDeleted(needs, { roomId: room.id, msgId, after }, outOfSight);
    return ok({ ok: true, seq, msgId, sec });
  }),
});
