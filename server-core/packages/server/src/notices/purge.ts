/** Erasing a whole direct chat on both sides, its media, and the auto-delete period that both sides share. */
import { textsOf } from '@tarvesk/wire';
import type { Live } from '../realtime/index.ts';
import type { StorageManager } from '../storage/index.ts';
import type { Store } from '../store/index.ts';
import type { RouteAway } from './route.ts';
import type { Notices } from './types.ts';

/** How much one purge may name. */
export const MAX_MEDIA = 5000;
export const MAX_MESSAGES = 20_000;
const MAX_QUEUED_IDS = 5000;

export interface PurgeNeeds {
  store: Pick<
    Store,
    'deleteConversation' | 'historyHead' | 'setPurgeMark' | 'pushConvPurge' | 'setDmRetention'
  >;
  storage: Pick<StorageManager, 'remove'>;
  live: Pick<Live, 'notifyEvent'>;
  routeAway: RouteAway;
  now: () => number;
}

type Operations = Pick<
  Notices,
  'purgeLocal' | 'purgeMedia' | 'routeConvPurge' | 'routeMediaPurge' | 'routeDmRetention'
>;

export function createPurge({ store, storage, live, routeAway, now }: PurgeNeeds): Operations {
  /** The steps of a purge stand for themselves: one that fails must not keep the others from erasing. */
  function attempt<T>(step: () => T, otherwise: T): T {
    try {
      return step();
    } catch {
      return otherwise;
    }
  }

  const purgeMedia: Notices['purgeMedia'] = (mediaIds) =>
    textsOf(mediaIds.slice(0, MAX_MEDIA)).filter((id) => attempt(() => storage.remove(id), false)).length;

  const purgeLocal: Notices['purgeLocal'] = (to, from, msgIds, mediaIds, { self = false, seqs } = {}) => {
    const at = now();
    // Own copies of all chats name the user as sender, and would all go.
    if (to === from) return { removed: 0, msgIds: [], media: 0, seq: 0, at };
    // Taken before the rows go, or the newest purged messages would lie above the mark.
    const seq = store.historyHead(to);
    const erased = attempt(() => store.deleteConversation(to, from, msgIds, seqs, { strict: !self }), {
      removed: 0,
      msgIds: [],
    });
    const media = purgeMedia(mediaIds);
    attempt(() => store.setPurgeMark(to, from, seq, at), undefined);
    // A peer may list messages of other chats; those stay here, and so they must on the devices.
    const erasedIds = new Set(erased.msgIds);
    const listed = self ? msgIds : msgIds.filter((id) => erasedIds.has(id));
    const record = {
      peer: from,
      msgIds: listed.slice(0, MAX_QUEUED_IDS),
      mediaIds: mediaIds.slice(0, MAX_MEDIA),
      at,
      seq,
      self,
    };
    const qid = attempt<number | null>(() => store.pushConvPurge(to, record), null);
    live.notifyEvent(to, { type: 'conv-purge', ...record, qid });
    return { ...erased, media, seq, at };
  };

  return {
    purgeMedia,
    purgeLocal,
    async routeConvPurge(to, from, msgIds, mediaIds) {
      const body = {
        to,
        from,
        msgIds: msgIds.slice(0, MAX_MESSAGES),
        mediaIds: mediaIds.slice(0, MAX_MEDIA),
      };
      if (!(await routeAway(to, 'conv-purge', body, { verify: true })))
        purgeLocal(to, from, msgIds, mediaIds);
    },
    async routeMediaPurge(to, from, mediaIds) {
      if (!Array.isArray(mediaIds) || mediaIds.length === 0) return;
      const body = { to, from, mediaIds: mediaIds.slice(0, MAX_MEDIA) };
      if (!(await routeAway(to, 'media-purge', body))) purgeMedia(mediaIds);
    },
    async routeDmRetention(to, from, record) {
      const ttl = String(record.ttl ?? '');
      const owner = typeof record.owner === 'string' ? record.owner : null;
      const at = Number(record.at) || now();
      if (await routeAway(to, 'dm-retention', { to, from, ttl, owner, at }, { verify: true })) return;
      attempt(() => store.setDmRetention(to, from, { ttl, owner, at }), undefined);
    },
  };
}
