/** A room at home on one server, with members on several. */
import type { TestContext } from 'node:test';
import { makeRoom, type RoomRecord } from '../../src/rooms/index.ts';
import { createNetwork, type Homeserver, startHomeserver } from '../federation/homeserver.ts';

// biome-ignore lint/suspicious/noExplicitAny: replies are looked into by the tests that know their form
export type Data = any;

export interface Member {
  readonly userId: string;
  readonly server: Homeserver;
  /** The reply's body; refusals show as their status and code or text. */
  run(op: string, params?: Record<string, unknown>): Promise<Data>;
  post(msgId: string, more?: Record<string, unknown>): Promise<Data>;
  /** The room events that reached the member since the last call, by type. */
  heard(): string[];
}

const HOME = 'home.test';

/** The owner "ann" at home, and members by their ids. */
export async function startRoom(
  t: TestContext,
  memberIds: readonly string[],
  settings: Partial<RoomRecord> & Pick<RoomRecord, 'type'>,
) {
  const network = createNetwork();
  const names = [...new Set([HOME, ...memberIds.map((id) => id.split(':')[1] ?? '')])];
  const servers = new Map<string, Homeserver>();
  for (const name of names) servers.set(name, await startHomeserver(t, network, name));
  const home = servers.get(HOME) as Homeserver;

  const owner = `ann:${HOME}`;
  const made = makeRoom({
    type: settings.type,
    creator: owner,
    domain: HOME,
    gk: true,
    now: network.clock.now,
  });
  const [members, subscribers] =
    settings.type === 'group' ? [[owner, ...memberIds], []] : [[owner], [...memberIds]];
  const room = home.store.createRoom({ ...made, members, subscribers, ...settings });

  const [ann, ...others] = [owner, ...memberIds].map((userId): Member => {
    const [name = '', domain = ''] = userId.split(':');
    const server = servers.get(domain) as Homeserver;
    server.user(name);
    let seen = 0;
    return {
      userId,
      server,
      async run(op, params = {}) {
        const { status, data } = await server.rooms.clientRoomOp(op, userId, {
          roomId: room.id,
          ...params,
        });
        if (status === 200) return data;
        const { code, error } = data as { code?: string; error: string };
        return `${status} ${code ?? error}`;
      },
      post(msgId, more) {
        return this.run('channel-post', { msgId, epoch: 1, ct: 'c0', nonce: 'n', ...more });
      },
      heard() {
        const frames = server.frames.slice(seen).filter((frame) => frame.userId === userId);
        seen = server.frames.length;
        return frames.map(({ type }) => type);
      },
    };
  });
  return {
    clock: network.clock,
    home,
    servers,
    roomId: room.id,
    ann: ann as Member,
    members: others as [Member, Member, ...Member[]],
    stored: () => home.store.getRoom(room.id) as RoomRecord,
    change: (change: Partial<RoomRecord>) =>
      home.store.saveRoom({ ...(home.store.getRoom(room.id) as RoomRecord), ...change }),
  };
}

export const section = (id: string, more: object = {}) => ({
  id,
  parentId: null,
  meta: { ct: 'name', nonce: '', epoch: 1 },
  createdAt: 1,
  ...more,
});
