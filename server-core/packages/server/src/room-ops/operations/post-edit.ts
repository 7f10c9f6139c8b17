/** Editing a post of the journal. */
import { asText } from '@tarvesk/wire';
import { assertEditable } from '../../notices/index.ts';
import { canEditAny, isBanned } from '../../rooms/index.ts';
import { canReadSec, secOpen } from '../../sections/index.ts';
import { authorOf } from '../../store/index.ts';
import { content, ok, type RoomOps, refuse, SEC_DENIED } from '../context.ts';
import { keyPlace, readSealed } from './sealed.ts';

/** How far ahead the clock of an editing device may be. */
const CLOCKS_MS = 60_000;

export const postEditOps: RoomOps = ({ store, fanout, now }) => ({
  'channel-edit': content((context) => {
    const { room, me, isPart, params } = context;
    const msgId = asText(params.msgId);
    const found = store.getChannelPost(room.id, msgId);
    if (!found) return refuse(404, 'Пост не найден');
    const { from, sec, sk } = found.post;
    const author = authorOf(found.post);
    // Somebody who has left the room or was banned can't change any more what others read.
    if (!isPart || isBanned(room, me) || (author !== me && !canEditAny(room, me))) {
      return refuse(403, 'Править пост может автор, админ или назначенный редактор');
    }
    if (sec && !canReadSec(room, sec, me)) return SEC_DENIED;
    if (author === me && found.at) assertEditable(found.at, now());
    const sealed = readSealed(room, params, 'Слишком большое сообщение');
    const place = keyPlace(room, sec, params, {
      needsSectionKey: Boolean(sk && sec && !secOpen(room, sec)),
      whileStale: true,
    });

    const editedAt = Math.min(Number(params.editedAt) || now(), now() + CLOCKS_MS);
    // The author has edited on two devices at once. The later text stays, in whatever order the edits arrive.
    if (from === me && editedAt < Math.min(found.post.editedAt ?? 0, now())) {
      return ok({ ok: true, seq: found.seq, msgId });
    }
    const edited = fanout.editChannelPost(context, msgId, {
      ...sealed,
      ...place,
      editedAt,
      author: author === me ? undefined : author,
      sigEp: undefined,
    });
    return edited ? ok({ ok: true, seq: edited.seq, msgId }) : refuse(404, 'Пост не найден');
  }),
});
