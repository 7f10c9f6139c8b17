/** Public rooms are published to the group registry, where anybody can find them. */
import { makeGroupRecord } from '@tarvesk/network';
import { errorMessage, type HttpClient } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { participantsOf, type RoomRecord } from '../rooms/index.ts';
import type { Rules } from '../rules.ts';
import type { Store } from '../store/index.ts';

export interface RoomRegistry {
  /**
   * For a room that is public or was until now: publishes it, or withdraws it. Never fails, and nobody has to wait.
   */
  registryPublishRoom(room: Pick<RoomRecord, 'id'>): Promise<void>;
  /** The registry forgets what is not confirmed: confirms every public room, one after another. */
  registrySyncAll(): Promise<void>;
}

interface RegistryNeeds {
  cfg: Pick<Config, 'registryUrl'>;
  rules: Pick<Rules, 'domain'>;
  store: Pick<Store, 'getRoom' | 'publicRoomIds'>;
  identity: ServerIdentity;
  http: Pick<HttpClient, 'request'>;
  now: () => number;
  log: (line: string) => void;
}

const TIMEOUT_MS = 8000;
const ANSWER_BYTES = 64 * 1024;

export function createRoomRegistry(needs: RegistryNeeds): RoomRegistry {
  const { cfg, rules, store, identity, http, now, log } = needs;
  /** The last request about each room: a publication must not overtake the withdrawal after it. */
  const underway = new Map<string, Promise<void>>();

  async function tellRegistry(roomId: string): Promise<void> {
    // Read only now: while earlier requests ran, the room may have become private.
    const room = store.getRoom(roomId);
    if (!room || !cfg.registryUrl) return;
    const del = room.privacy !== 'public';
    const { name, description, type } = room;
    const published = makeGroupRecord(identity, {
      roomId,
      // As it stands in the room's id, which the registry compares.
      domain: rules.domain.toLowerCase(),
      name,
      description,
      members: participantsOf(room).length,
      type,
      updatedAt: now(),
      del,
    });
    await http.request({
      method: 'POST',
      url: `${cfg.registryUrl}/api/${del ? 'unpublish' : 'publish'}`,
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(published),
      timeoutMs: TIMEOUT_MS,
      maxBytes: ANSWER_BYTES,
      // The administrator named this address.
      allowPrivate: true,
    });
  }

  async function registryPublishRoom({ id }: Pick<RoomRecord, 'id'>): Promise<void> {
    if (!cfg.registryUrl) return;
    const request = (underway.get(id) ?? Promise.resolve())
      .then(() => tellRegistry(id))
      .catch((error: unknown) => log(`реестр групп: ${errorMessage(error)}`))
      .finally(() => {
        if (underway.get(id) === request) underway.delete(id);
      });
    underway.set(id, request);
    await request;
  }

  return {
    registryPublishRoom,
    async registrySyncAll() {
      if (!cfg.registryUrl) return;
      for (const id of store.publicRoomIds()) await registryPublishRoom({ id });
    },
  };
}
