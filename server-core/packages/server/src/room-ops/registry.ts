/** Public rooms are published to the group registry, where anybody can find them. */
import { setTimeout as pause } from 'node:timers/promises';
import { errorMessage, joinedAfreshByName } from '@tarvesk/basics';
import { makeGroupRecord } from '@tarvesk/network';
import { type HttpClient, isSuccess, jsonPost } from '@tarvesk/platform';
import { homeOf } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { participantsOf, type RoomRecord } from '../rooms/index.ts';
import type { Store } from '../store/index.ts';

interface RegistryNeeds {
  cfg: Pick<Config, 'registryUrl'>;
  store: Pick<Store, 'getRoom' | 'publicRoomIds' | 'listedRoomIds' | 'setListed'>;
  identity: ServerIdentity;
  http: Pick<HttpClient, 'request'>;
  now: () => number;
  log: (line: string) => void;
}

const TIMEOUT_MS = 8000;
const ANSWER_BYTES = 64 * 1024;
/** The pause between two rooms. The registry takes sixty requests of an address at once, and then one a second. */
const PACE_MS = 1000;

export function createRoomRegistry(needs: RegistryNeeds) {
  const { cfg, store, identity, http, now, log } = needs;
  /** One request for each room at a time: a publication must not overtake the withdrawal after it. */
  const once = joinedAfreshByName<void>();

  async function tellRegistry(roomId: string): Promise<void> {
    // The room is read only when its request is due. It may have become private while earlier requests ran.
    const room = store.getRoom(roomId);
    const del = room?.privacy !== 'public';
    const published = makeGroupRecord(identity, {
      roomId,
      // The registry takes a room only under the domain that it was made under.
      domain: homeOf(roomId),
      name: room?.name,
      description: room?.description,
      members: room ? participantsOf(room).length : 0,
      type: room?.type,
      updatedAt: now(),
      del,
    });
    // Counted as listed before the request: its answer may be lost, and the room be listed all the same.
    store.setListed(roomId, true);
    const { status } = await http.request({
      url: `${cfg.registryUrl}/api/${del ? 'unpublish' : 'publish'}`,
      ...jsonPost(published),
      timeoutMs: TIMEOUT_MS,
      maxBytes: ANSWER_BYTES,
      // The registry may be in a private network, since the administrator has named its address.
      allowPrivate: true,
    });
    if (!isSuccess(status)) log(`реестр групп: отказ ${status} для ${roomId}`);
    else if (del) store.setListed(roomId, false);
  }

  async function publish(id: string): Promise<void> {
    if (!cfg.registryUrl) return;
    try {
      await once(id, () => tellRegistry(id));
    } catch (error) {
      log(`реестр групп: ${errorMessage(error)}`);
    }
  }

  return {
    /** Publishes a public room, and withdraws one that was public until now. Nobody has to wait for it, and it never fails. */
    registryPublishRoom: ({ id }: Pick<RoomRecord, 'id'>) => publish(id),
    /** Publishes all public rooms again, since the registry forgets them. Withdraws those that are private now. */
    async registrySyncAll() {
      if (!cfg.registryUrl) return;
      for (const id of new Set([...store.publicRoomIds(), ...store.listedRoomIds()])) {
        await publish(id);
        await pause(PACE_MS, undefined, { ref: false });
      }
    },
  };
}

export type RoomRegistry = ReturnType<typeof createRoomRegistry>;
