/** A new post in a room's journal: one ciphertext for all participants. */
import { asText } from '@tarvesk/wire';
import { canPost, ID_MAX, type RoomRecord } from '../../rooms/index.ts';
import {
  canReadSec,
  isSecOwner,
  type Sealed,
  secById,
  secOpen,
  secPostAllowed,
  sectionsOn,
} from '../../sections/index.ts';
import { authorOf, type PostFields } from '../../store/index.ts';
import {
  content,
  NO_SECTION,
  ok,
  Refusal,
  type RoomOpContext,
  type RoomOpResult,
  type RoomOps,
  refuse,
  SEC_DENIED,
} from '../context.ts';
import { isTaken, wasDeleted } from './journal-delete.ts';
import { readSealed } from './sealed.ts';

/** A post as the client sent it, before any rule is asked. */
interface NewPost extends Sealed {
  readonly msgId: string;
  readonly sec: string;
  readonly sk: boolean;
}

function readPost({ room, params }: RoomOpContext): NewPost {
  const [msgId, sec] = [asText(params.msgId), asText(params.sec)];
  const sk = Boolean(sec && params.sk);
  const sealed = readSealed(room, { ...params, sk }, 'Слишком большое сообщение');
  if (msgId.length > ID_MAX || sec.length > ID_MAX) throw new Refusal('Неверное сообщение', { status: 400 });
  return { ...sealed, msgId, sec, sk };
}

/** Whether the user may post here. Owners of a section may write there, even if the room doesn't let them. */
const mayPostIn = ({ room, me, params }: RoomOpContext): boolean =>
  canPost(room, me) || isSecOwner(room, asText(params.sec), me);

function postBarred({ type, readOnly }: RoomRecord): RoomOpResult {
  if (type === 'channel') return refuse(403, 'В этот канал вам нельзя писать', 'channel');
  return refuse(403, 'В этой группе вам запрещено отправлять сообщения', readOnly ? 'readonly' : 'no-send');
}

/** Why the post can't stand in its section. Null when it can. */
function sectionRefusal(room: RoomRecord, me: string, { sec, sk, epoch }: NewPost): RoomOpResult | null {
  if (!sec) return null;
  const section = secById(room, sec);
  if (!section || !sectionsOn(room)) return NO_SECTION;
  if (!canReadSec(room, sec, me)) return SEC_DENIED;
  if (secPostAllowed(room, sec, me) === false) {
    return refuse(403, 'В этой подпапке пишут только её владельцы', 'sec-owners');
  }
  const { keyEpoch: current = 1, keyStale } = section;
  // An opened section still takes posts under its own key. All have it, and some devices think it is still closed.
  if (secOpen(room, sec) && (!sk || epoch === current)) return null;
  if (keyStale) return refuse(409, 'Нужен новый ключ подпапки', 'sec-stale', { epoch: current });
  return sk && epoch === current
    ? null
    : refuse(409, 'Подпапка закрыта: нужен её ключ текущей эпохи', 'sec-epoch', { epoch: current });
}

const fieldsOfPost = ({ epoch, ct, nonce, sec, sk }: NewPost): PostFields => ({
  epoch,
  ct,
  nonce,
  ...(sec && { sec, ...(sk && { sk: 1 as const }) }),
});

export const journalPost: RoomOps = (needs) => {
  const { store, fanout, slowMode } = needs;
  /** Moves a post into the section that its repetition names. The first attempt was stored without a section. */
  function repairSection({ room, after }: RoomOpContext, post: NewPost) {
    const { msgId } = post;
    const moved = store.editChannelPost(room.id, msgId, fieldsOfPost(post));
    if (!moved) return null;
    after(() => fanout.tellEdited(room, moved.post, { moved: true }));
    return moved;
  }

  /** The post is there already: the client lost the answer and sends it again. */
  function answerRepeat(context: RoomOpContext, repeat: NewPost): RoomOpResult {
    const { room, me } = context;
    const { msgId } = repeat;
    const stored = store.getChannelPost(room.id, msgId, { withDeleted: true });
    // Only a post as it first came may lack its section. One that was moved or edited since stands where it belongs.
    const lacksSection =
      stored !== null &&
      !stored.post.del &&
      !stored.post.sec &&
      !stored.post.sigEp &&
      !stored.post.editedAt &&
      authorOf(stored.post) === me &&
      repeat.sec !== '';
    const found =
      lacksSection && sectionRefusal(room, me, repeat) === null ? repairSection(context, repeat) : stored;
    const { rseq, sec, del } = found?.post ?? {};
    return ok({
      ok: true,
      seq: found?.seq ?? 0,
      ...(rseq !== undefined && { rseq }),
      msgId,
      dup: true,
      ...(sec && { sec }),
      ...(del && { deleted: true }),
    });
  }

  return {
    'channel-post': content((context) => {
      const { room, me, after } = context;
      if (!mayPostIn(context)) return postBarred(room);
      if (room.type === 'group' && !room.gk) return refuse(400, 'Группа не на общем ключе');
      const post = readPost(context);

      const { msgId, sec } = post;
      if (msgId && (store.hasChannelPostId(room.id, msgId) || wasDeleted(needs, context, msgId)))
        return answerRepeat(context, post);
      if (msgId && isTaken(needs, context, msgId)) return refuse(409, 'Такой id уже занят');
      const barred = sectionRefusal(room, me, post);
      if (barred) return barred;
      slowMode.assertTurn(context, 'post', msgId);

      const stored = store.appendChannelPost(room.id, {
        ...(msgId && { msgId }),
        from: me,
        ...fieldsOfPost(post),
      });
      after(() => fanout.fanoutChannelPost(room, me, stored));
      const { seq, rseq, at } = stored;
      return ok({ ok: true, seq, rseq, at, msgId, ...(sec && { sec }) });
    }),
  };
};
