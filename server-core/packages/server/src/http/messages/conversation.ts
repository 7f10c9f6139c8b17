/** Erasing a direct chat on both sides, and the auto-delete period that both sides share. */
import { errorMessage } from '@tarvesk/platform';
import { textsOf } from '@tarvesk/wire';
import { MAX_MEDIA, MAX_MESSAGES } from '../../notices/purge.ts';
import { isValidRetention } from '../../retention.ts';
import type { Services } from '../../services.ts';
import { get, post, Reply, type Route, refuse } from '../route.ts';

type Needs = Pick<Services, 'store' | 'notices' | 'now' | 'log'>;

interface Leftovers {
  readonly peer: string | null;
  readonly msgIds: readonly string[];
  readonly seqs: readonly number[];
  readonly mediaIds: readonly string[];
}

const peerOf = (value: unknown): string | null => (typeof value === 'string' && value ? value : null);

export const conversationRoutes = (services: Needs): Route[] => {
  const { store, notices, now, log } = services;
  const { purgeLocal, purgeMedia, routeConvPurge, routeMediaPurge, routeDmRetention } = notices;

  /** The user's own side is done by then, and stays so. */
  const tellPeer = (notice: Promise<void>): Promise<void> =>
    notice.catch((error: unknown) => log(`собеседник не уведомлён: ${errorMessage(error)}`));

  /** Tells no other device: several of them clean up, and would set each other off for ever. */
  async function eraseLeftovers(
    userId: string,
    { peer, msgIds, seqs, mediaIds }: Leftovers,
  ): Promise<object> {
    const { removed } = store.deleteConversation(userId, null, msgIds, seqs);
    const media = purgeMedia(mediaIds);
    if (peer && mediaIds.length > 0) await tellPeer(routeMediaPurge(peer, userId, mediaIds));
    return { ok: true, removed, media };
  }

  async function eraseChat(userId: string, chat: Leftovers, everyone: boolean): Promise<object> {
    const { peer, msgIds, seqs, mediaIds } = chat;
    const purged = purgeLocal(userId, peer, msgIds, mediaIds, { self: true, seqs });
    const { removed, media, seq, at } = purged;
    const listed = msgIds.length > 0 ? `, msgId ${msgIds.length}` : '';
    const detail = (everyone ? 'у всех' : 'у себя') + listed;
    store.logDel('conv-purge', { userId, target: peer, n: removed, detail });
    if (everyone && peer) {
      const ids = [...new Set([...msgIds, ...purged.msgIds])];
      await tellPeer(routeConvPurge(peer, userId, ids, mediaIds));
    }
    return { ok: true, removed, media, seq, at };
  }

  return [
    post('conversation/delete', 'user', async ({ userId, body }) => {
      const fields = await body();
      const chat = {
        peer: peerOf(fields.peer),
        msgIds: textsOf(fields.msgIds, MAX_MESSAGES),
        seqs: Array.isArray(fields.seqs) ? fields.seqs.slice(0, MAX_MESSAGES).map(Number) : [],
        mediaIds: textsOf(fields.mediaIds, MAX_MEDIA),
      };
      if (chat.peer === userId) return refuse(400, 'Избранное нельзя стереть этим запросом');
      return fields.more ? eraseLeftovers(userId, chat) : eraseChat(userId, chat, fields.everyone !== false);
    }),

    post('conversation/retention', 'user', async ({ userId, body }) => {
      const fields = await body();
      const peer = peerOf(fields.peer);
      const ttl = fields.ttl || '';
      if (!peer || peer === userId) return refuse(400, 'Нужен peer');
      if (ttl !== '' && !isValidRetention(ttl)) return refuse(400, 'Недопустимый срок');
      const change = { ttl, owner: userId, at: now() };
      const { ok, current } = store.setDmRetention(userId, peer, change);
      if (!ok) {
        const error = 'Срок автоудаления установил собеседник — изменить может только он';
        return new Reply(403, { error, current });
      }
      // The change names its maker also when it switches the period off: only the owner may do that.
      await tellPeer(routeDmRetention(peer, userId, change));
      return { ok: true, peer, ...current };
    }),

    get('dm-retention', 'user', ({ userId }) => ({ retention: store.dmRetentionAll(userId) })),
    get('purges', 'user', ({ userId }) => ({ purges: store.purgeMarks(userId) })),
  ];
};
