/** Routes by which other homeservers delete messages, files and chats, each for its own users only. */
import { asText, nonEmpty, numberOr, textsOf } from '@tarvesk/wire';
import { peerPays } from '../../accounts/intake.ts';
import { MAX_MEDIA, MAX_MESSAGES } from '../../notices/purge.ts';
import { isValidRetention } from '../../retention.ts';
import { fedPost, Reply, type RouteRequest, type Routes, refuse } from '../route.ts';

const WRONG_SERVER = refuse(400, 'Не тот сервер');
const UNCONFIRMED = refuse(403, 'Операция не подтверждена сервером отправителя');

export const destructiveRoutes: Routes = (services) => {
  const {
    store,
    rules: { isLocal, isUserOf },
  } = services;
  /** The homeserver that has sent the request. Null when that is not proven. */
  async function speakerOf(request: RouteRequest): Promise<string | null> {
    const { req, path, fedOrigin } = request;
    const body = await request.body();
    const speaker = await services.federation.fedVerified(req, path, fedOrigin, body);
    // The ids in the request are stored for the user's devices, even if the messages never came. So they count against
    // that homeserver's storage limit.
    if (speaker !== null) services.intake.needful.take(peerPays(speaker, asText(body.from)), body);
    return speaker;
  }

  const dmRetention = fedPost('dm-retention', async (request) => {
    const { to, from, ttl: asked, at } = await request.body();
    if (typeof to !== 'string' || !isLocal(to) || !from || typeof from !== 'string') return WRONG_SERVER;
    if ((await speakerOf(request)) === null) return UNCONFIRMED;
    const ttl = asked ?? '';
    if (ttl !== '' && !isValidRetention(ttl)) return refuse(400, 'Недопустимый срок');
    if (services.delivery.recipientGone(to)) return { ok: true };
    const change = { ttl, owner: from, at: typeof at === 'number' ? at : services.now() };
    const { ok, current } = store.setDmRetention(to, from, change);
    return ok ? { ok } : new Reply(409, { error: 'владелец другой', current });
  });

  const mediaPurge = fedPost('media-purge', async ({ body, fedOrigin }) => {
    const { to, from, mediaIds } = await body();
    if (!isLocal(to)) return WRONG_SERVER;
    if (!isUserOf(from, fedOrigin)) return UNCONFIRMED;
    const ids = textsOf(mediaIds, MAX_MEDIA);
    return { ok: true, removed: await services.notices.purgeMedia(from, ids, String(to)) };
  });

  const convPurge = fedPost('conv-purge', async (request) => {
    const { to, from, msgIds, mediaIds, waitedMs } = await request.body();
    if (typeof to !== 'string' || !isLocal(to)) return WRONG_SERVER;
    if ((await speakerOf(request)) === null) return UNCONFIRMED;
    // A request that came directly was signed just now, so this server's clock counts. If the sender's clock is slow,
    // the newest messages would otherwise stay.
    const signedAt = request.fedSent?.isLate ? request.fedSent.at : services.now();
    await services.notices.purgeLocal(
      to,
      String(from),
      textsOf(msgIds, MAX_MESSAGES),
      textsOf(mediaIds, MAX_MEDIA),
      { writtenAt: signedAt - Math.max(0, numberOr(waitedMs, 0)) },
    );
    return { ok: true };
  });

  const deletion = fedPost('delete', async (request) => {
    const { to, msgId, roomId, from, author, gone } = await request.body();
    if (typeof to !== 'string' || !isLocal(to)) return WRONG_SERVER;
    const server = await speakerOf(request);
    if (server === null) return UNCONFIRMED;
    const chat = roomId ? { roomId: asText(roomId) } : { roomId: null, peer: nonEmpty(from) ?? server };
    const about = {
      msgId: asText(msgId),
      ...chat,
      author: nonEmpty(author) ?? undefined,
      ...(gone === true && { gone }),
    };
    const isDone = services.notices.acceptDeletion(to, about, server);
    return isDone ? { ok: true } : UNCONFIRMED;
  });

  const deleteRequest = fedPost('delete-request', async (request) => {
    const { msgId, from, to } = await request.body();
    if ((await speakerOf(request)) === null) return UNCONFIRMED;
    const [id, author, peer] = [asText(msgId), String(from), asText(to)];
    const outcome = services.notices.performDelete(id, author, peer || undefined);
    // The message may still wait at its author's homeserver, and arrive after its deletion. So the deletion is noted.
    if ('gone' in outcome && isLocal(peer)) {
      const about = { msgId: id, roomId: null, peer: author };
      services.notices.acceptDeletion(peer, about, services.rules.domainOf(author) ?? '');
    }
    return outcome.ok ? { ok: true } : refuse(403, 'нет прав');
  });

  return [dmRetention, mediaPurge, convPurge, deletion, deleteRequest];
};
