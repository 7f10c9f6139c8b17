/** Erasing a whole direct chat on both sides, its media, and the auto-delete period that both sides share. */
import { textsOf } from '@tarvesk/wire';
import type { Delivery } from '../delivery/index.ts';
import type { Live } from '../realtime/index.ts';
import type { Rules } from '../rules.ts';
import type { StorageManager } from '../storage/index.ts';
import type { Store } from '../store/index.ts';
import { assertNotLost, type RouteAway } from './route.ts';
import type { Notices } from './types.ts';

/** How much one purge may name. */
export const MAX_MEDIA = 5000;
export const MAX_MESSAGES = 20_000;
const MAX_QUEUED_IDS = 5000;

export interface PurgeNeeds {
  store: Pick<
    Store,
    | '_tx'
    | 'deleteConversation'
    | 'historyHead'
    | 'historyHeadAt'
    | 'setPurgeMark'
    | 'hasManyPurgeMarks'
    | 'pushConvPurge'
    | 'waitingMessages'
    | 'setDmRetention'
  >;
  storage: Pick<StorageManager, 'remove'>;
  live: Pick<Live, 'notifyEvent'>;
  rules: Pick<Rules, 'domainOf'>;
  delivery: Pick<Delivery, 'recipientGone'>;
  routeAway: RouteAway;
  now: () => number;
}

type Operations = Pick<
  Notices,
  'purgeLocal' | 'purgeMedia' | 'routeConvPurge' | 'routeMediaPurge' | 'routeDmRetention'
>;

export function createPurge({
  store,
  storage,
  live,
  rules,
  delivery,
  routeAway,
  now,
}: PurgeNeeds): Operations {
  function remove(id: string): boolean {
    try {
      return storage.remove(id);
    } catch {
      // One file that stays must not keep the others.
      return false;
    }
  }

  const purgeMedia: Notices['purgeMedia'] = (mediaIds) =>
    textsOf(mediaIds.slice(0, MAX_MEDIA)).filter((id) => remove(id)).length;

  const purgeLocal: Notices['purgeLocal'] = (
    to,
    from,
    msgIds,
    mediaIds,
    { self = false, seqs, writtenAt = null } = {},
  ) => {
    // A stamp from the future counts as now.
    const at = Math.min(now(), writtenAt ?? now());
    // Own copies of all chats name the user as sender, and would all go.
    if (to === from) return { removed: 0, msgIds: [], media: 0, seq: 0, at };
    if (delivery.recipientGone(to))
      return { removed: 0, msgIds: [], media: purgeMedia(mediaIds), seq: 0, at };

    const erase = () => {
      // Taken before the rows go, or the newest purged messages would lie above the mark.
      const seq = writtenAt === null ? store.historyHead(to) : store.historyHeadAt(to, writtenAt);
      const erased = store.deleteConversation(to, from, msgIds, seqs, { strict: !self, until: seq });
      const mayMark = self || erased.removed > 0 || !store.hasManyPurgeMarks(to);
      if (mayMark) store.setPurgeMark(to, from, seq, at);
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
      return { erased, seq, record, qid: store.pushConvPurge(to, record) };
    };
    // All or nothing: whoever asked for it hears of a failure and can ask again.
    const { erased, seq, record, qid } = store._tx(erase);
    const media = purgeMedia(mediaIds);
    live.notifyEvent(to, { type: 'conv-purge', ...record, qid });
    return { ...erased, media, seq, at };
  };

  return {
    purgeMedia,
    purgeLocal,
    async routeConvPurge(to, from, msgIds, mediaIds) {
      // What is still on its way may arrive after this news was written, and would count as newer.
      const waiting = store.waitingMessages(String(rules.domainOf(to)), from, to);
      const body = {
        to,
        from,
        msgIds: [...new Set([...waiting, ...msgIds])].slice(0, MAX_MESSAGES),
        mediaIds: mediaIds.slice(0, MAX_MEDIA),
      };
      const sent = await routeAway(to, 'conv-purge', body, { verify: true });
      if (sent) assertNotLost(sent);
      else purgeLocal(to, from, msgIds, mediaIds);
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
      const sent = await routeAway(to, 'dm-retention', { to, from, ttl, owner, at }, { verify: true });
      if (sent) assertNotLost(sent);
      else if (!delivery.recipientGone(to)) store.setDmRetention(to, from, { ttl, owner, at });
    },
  };
}
