/** A user's rooms: making one, listing them, and searching for the public rooms of all servers. */

import { createTokenBuckets, tryEach, within } from '@tarvesk/basics';
import { type HttpClient, isSuccess } from '@tarvesk/platform';
import { asText, type Fields, fieldsOf, parseJson, textsOf } from '@tarvesk/wire';
import { userPays } from '../accounts/intake.ts';
import { roomDomainOf } from '../federation/index.ts';
import { makeRoom, type RoomView, viewFor } from '../rooms/index.ts';
import { ok, type RoomOpNeeds, type RoomOpResult, refuse } from './context.ts';
import { createForwarding } from './forward.ts';

const MAX_NAME = 1000;
const MAX_HEADS = 500;
/** Rooms of other servers, each of which costs a request. */
const MAX_AWAY_HEADS = 100;
const HEADS_AT_ONCE = 10;
const HEADS_MS = 5000;
const SEARCH_TIMEOUT_MS = 8000;
const SEARCH_BYTES = 4 * 1024 * 1024;
/** Of one user: the registry answers this server once a second, whoever of its users asks. */
const SEARCHES = { size: 30, fillMs: 60_000 };

type Needs = Pick<RoomOpNeeds, 'cfg' | 'federation' | 'intake' | 'rules' | 'store' | 'now'> & {
  http: Pick<HttpClient, 'request'>;
};

export function createRoomCatalogue({ cfg, federation, intake, rules, store, http, now }: Needs) {
  const forward = createForwarding(federation);
  const maySearch = createTokenBuckets({ ...SEARCHES, now });
  const homeOf = (roomId: string): string => roomDomainOf(roomId, rules.domain);

  return {
    async createRoom(me: string, { type, name, gk }: Fields): Promise<RoomView> {
      const room = makeRoom({
        type,
        name: asText(name).slice(0, MAX_NAME),
        creator: me,
        domain: rules.domain,
        gk: Boolean(gk) && cfg.largeGroups !== false,
        now: now(),
      });
      intake.records.take(userPays(me), room);
      await store._together(() => store.createRoom(room));
      return viewFor(room, me);
    },

    /** One by one: their pictures together may be larger than the memory. */
    *roomsOf(me: string): Iterable<RoomView> {
      for (const id of store.roomIdsOf(me)) {
        const room = store.getRoom(id);
        if (room) yield viewFor(room, me);
      }
    },

    /** The newest post number of each of these rooms that have the user in them. Rooms whose home does not answer are left out. */
    async journalHeads(me: string, roomIds: unknown): Promise<Record<string, number>> {
      // Devices ask often, and of many rooms at once: their records stay unread. An owner may have left the member list.
      const ours = new Set([...store.roomIdsOf(me), ...store.roomsOwnedBy(me)]);
      const asked = [...new Set(textsOf(roomIds, MAX_HEADS))];
      const heads = new Map(asked.filter((id) => ours.has(id)).map((id) => [id, store.channelHead(id)]));
      const away = asked.filter((id) => !rules.isOurDomain(homeOf(id)));
      const asking = tryEach(away.slice(0, MAX_AWAY_HEADS), HEADS_AT_ONCE, async (roomId) => {
        const onlyHead = { r: 1, ids: 1, limit: 1, afterR: Number.MAX_SAFE_INTEGER };
        const { status, data } = await forward(homeOf(roomId), {
          op: 'channel-history',
          me,
          roomId,
          ...onlyHead,
        });
        const { headR } = fieldsOf(data);
        if (status === 200 && typeof headR === 'number') heads.set(roomId, headR);
      });
      // A silent server costs the other rooms nothing but this wait.
      await within(HEADS_MS, asking);
      return Object.fromEntries(heads);
    },

    async searchRooms(me: string, query: string): Promise<RoomOpResult> {
      const { registryUrl } = cfg;
      if (!registryUrl) return ok({ results: [], registry: null });
      const words = query.trim();
      if (words.length < 2) return refuse(400, 'Минимум 2 символа');
      if (!maySearch(me)) return refuse(429, 'Слишком много запросов, подождите минуту');
      try {
        const { status, body } = await http.request({
          url: `${registryUrl}/api/search?q=${encodeURIComponent(words)}&limit=30`,
          timeoutMs: SEARCH_TIMEOUT_MS,
          maxBytes: SEARCH_BYTES,
          // The administrator named this address.
          allowPrivate: true,
        });
        const { results } = fieldsOf(parseJson(body.toString('utf8')));
        if (isSuccess(status) && Array.isArray(results)) return ok({ results, registry: registryUrl });
      } catch {
        // A silent registry is no empty one: refused below, like any answer that is no list.
      }
      return refuse(502, 'Реестр групп недоступен');
    },
  };
}
