/** A user's rooms: making one, listing them, and searching for the public rooms of all servers. */

import { fieldsIn, type HttpClient } from '@tarvesk/platform';
import type { Fields } from '@tarvesk/wire';
import { userPays } from '../accounts/intake.ts';
import { firstNameOf, makeRoom, type RoomView, viewFor } from '../rooms/index.ts';
import { ok, type RoomOpNeeds, type RoomOpResult, refuse } from './context.ts';

const SEARCH_TIMEOUT_MS = 8000;
const SEARCH_RESULTS = 30;
const SEARCH_BYTES = 4 * 1024 * 1024;

type Needs = Pick<RoomOpNeeds, 'cfg' | 'intake' | 'rules' | 'store' | 'now'> & {
  http: Pick<HttpClient, 'request'>;
};

export function createRoomCatalogue({ cfg, intake, rules, store, http, now }: Needs) {
  return {
    async createRoom(me: string, { type, name, gk }: Fields): Promise<RoomView> {
      const room = makeRoom({
        type,
        name: firstNameOf(name),
        creator: me,
        domain: rules.domain,
        gk: Boolean(gk) && cfg.largeGroups !== false,
        now: now(),
      });
      intake.records.take(userPays(me), room);
      await store._together(() => store.createRoom(room));
      return viewFor(room, me);
    },

    /** The user's rooms, one by one: all their pictures together may be larger than the memory. */
    *roomsOf(me: string): Iterable<RoomView> {
      for (const id of store.roomIdsOf(me)) {
        const room = store.getRoom(id);
        if (room) yield viewFor(room, me);
      }
    },

    async searchRooms(query: string): Promise<RoomOpResult> {
      const { registryUrl } = cfg;
      if (!registryUrl) return ok({ results: [], registry: null });
      const words = query.trim();
      if (words.length < 2) return refuse(400, 'Минимум 2 символа');
      try {
        const reply = await http.request({
          url: `${registryUrl}/api/search?q=${encodeURIComponent(words)}&limit=${SEARCH_RESULTS}`,
          timeoutMs: SEARCH_TIMEOUT_MS,
          maxBytes: SEARCH_BYTES,
          // The registry may be in a private network, since the administrator has named its address.
          allowPrivate: true,
        });
        const { results } = fieldsIn(reply);
        if (Array.isArray(results)) return ok({ results, registry: registryUrl });
      } catch {
        // The registry gave no answer. The search fails then: an empty list would say that there is no such group.
      }
      return refuse(502, 'Реестр групп недоступен');
    },
  };
}
