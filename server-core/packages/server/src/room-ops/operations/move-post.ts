/** Moves a post to another section. The client has sealed it anew, with the key of its new readers. */
import { asText, type Fields, isFields, listOf, MAX_MOVED_COMMENTS } from '@tarvesk/wire';
import { canManage, type RoomRecord } from '../../rooms/index.ts';
import { canReadSec, postReaders, secById } from '../../sections/index.ts';
import type { CommentFields } from '../../store/index.ts';
import { content, NO_SECTION, ok, type RoomOps, refuse, SEC_DENIED } from '../context.ts';
import { tellDeleted } from './deletion-notice.ts';
import { keyPlace, readSealed } from './sealed.ts';

const isEpoch = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

const NOT_FOUND = refuse(404, 'Сообщение не найдено');

/** Whether the author has edited the text since the client read it. Moving would bring the old text back. */
const isOutdated = ({ was }: Fields, { editedAt = 0 }: { editedAt?: number | undefined } = {}): boolean =>
  was !== undefined && Number(was) !== editedAt;

/** A comment that was sealed anew with its post. */
const resealed = (
  room: RoomRecord,
  { sigEp, ...sent }: Fields,
  place: Pick<CommentFields, 'sec' | 'sk'>,
) => ({
  ...readSealed(room, { ...sent, sk: place.sk }, 'Слишком большой комментарий'),
  sec: undefined,
  sk: undefined,
  ...place,
  ...(isEpoch(sigEp) && { sigEp }),
});

export const movePostOps: RoomOps = (needs) => {
  return {
    'channel-move': content(({ room, me, params, after }) => {
      const { store, fanout } = needs;
      if (!canManage(room, me)) {
        return refuse(403, 'Переносить сообщения между подпапками могут владелец и админы');
      }
      const msgId = asText(params.msgId);
      const found = store.getChannelPost(room.id, msgId);
      if (!found) return NOT_FOUND;
      const sec = asText(params.sec) || null;
      if (sec && !secById(room, sec)) return NO_SECTION;
      const { sec: oldSec, sk: _oldKey, sigEp: _oldSignature, ...kept } = found.post;
      if (!canReadSec(room, oldSec, me) || !canReadSec(room, sec, me)) {
        return SEC_DENIED;
      }
      const comments = listOf(params.comments).slice(0, MAX_MOVED_COMMENTS).filter(isFields);
      const commentOf = ({ msgId }: Fields) => store.commentGet(room.id, asText(msgId)) ?? undefined;
      if (isOutdated(params, found.post) || comments.some((one) => isOutdated(one, commentOf(one)))) {
        return refuse(409, 'Сообщение изменено, повторите');
      }
      const sealed = readSealed(room, params, 'Слишком большое сообщение');
      const { sk } = keyPlace(room, sec ?? undefined, params, { whileStale: true });

      const place = sk && sec ? { sec, sk } : {};
      const taken = comments.map((one) => [asText(one.msgId), resealed(room, one, place)] as const);

      const { sigEp } = params;
      const moved = store.replaceChannelPost(room.id, msgId, {
        ...kept,
        ...sealed,
        ...(isEpoch(sigEp) && { sigEp }),
        ...(sec && { sec }),
        ...(sk && { sk }),
      });
      if (!moved) return NOT_FOUND;
      for (const [id, fields] of taken) store.commentReseal(room.id, msgId, id, fields);

      const { post, seq } = moved;
      after(() => fanout.tellEdited(room, post, { moved: true }));
      const stillSee = new Set(postReaders(room, post));
      const outOfSight = postReaders(room, found.post).filter((user) => !stillSee.has(user));
      tellDeleted(needs, { roomId: room.id, msgId, after }, outOfSight);
      return ok({ ok: true, seq, msgId, sec });
    }),
  };
};
