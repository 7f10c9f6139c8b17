/** Homeservers for federation tests: real stores, real HTTP on free ports, one clock, frames kept instead of sent. */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createHttpClient } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import { listen } from '../../../../../tests/ports.ts';
import { createIntake } from '../../src/accounts/intake.ts';
import { type Config, loadConfig } from '../../src/config/index.ts';
import type { DeaddropFed } from '../../src/deaddrop-fed/index.ts';
import { accountEndRoutes } from '../../src/http/account-end/index.ts';
import { discoveryRoutes } from '../../src/http/documents/discovery.ts';
import { federationRoutes } from '../../src/http/federation/index.ts';
import { createHandler } from '../../src/http/handler.ts';
import { mediaRoutes } from '../../src/http/media/index.ts';
import { peerStateRoutes } from '../../src/http/people/peer-states.ts';
import { any } from '../../src/http/route.ts';
import { loadServerIdentity } from '../../src/identity.ts';
import type { RoomDispatcher } from '../../src/room-ops/index.ts';
import { createRules } from '../../src/rules.ts';
import { createComponents } from '../../src/runtime/components.ts';
import { type DeadDropNeeds, openDeadDrops } from '../../src/runtime/dead-drops.ts';
import { StorageManager } from '../../src/storage/index.ts';
import { Store } from '../../src/store/index.ts';
import { historyOf } from '../store/reading.ts';

export const FED = '/_tarvesk/federation/v1/';
export const START = Date.parse('2026-12-01T12:00:00Z');

export interface Network {
  readonly clock: { now: number };
  /** Where each domain is reached. All homeservers of a test share this, so that one can move. */
  readonly resolver: Record<string, string>;
}

export const createNetwork = (): Network => ({ clock: { now: START }, resolver: {} });

interface ServerOptions {
  folder?: string;
  domains?: string[];
  cfg?: Partial<Config>;
  rooms?: Partial<RoomDispatcher>;
  staleMs?: number;
  patienceMs?: number;
  freeDisk?: number;
}

export type Homeserver = Awaited<ReturnType<typeof startHomeserver>>;

export async function startHomeserver(
  t: TestContext,
  { clock, resolver }: Network,
  domain: string,
  {
    folder,
    domains = [domain],
    cfg: settings,
    rooms,
    staleMs = 86_400_000,
    patienceMs = 5000,
    freeDisk = 2 ** 40,
  }: ServerOptions = {},
) {
  const home = folder ?? mkdtempSync(join(tmpdir(), 'tarvesk-fed-'));
  const now = () => clock.now;
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const cfg: Config = { ...loadConfig({}), domain, resolver, ...settings };
  const store = new Store(join(home, 'store.json'), { now, log });
  const rules = createRules(cfg, domains, store);
  const identity = loadServerIdentity(join(home, 'identity.json'));
  const http = createHttpClient();

  const frames: { userId: string; type: string; [field: string]: unknown }[] = [];
  const removedMedia: string[] = [];
  const intake = createIntake({
    now,
    disk: () => ({ free: freeDisk, total: 2 ** 40 }),
    cameFrom: store.cameFrom,
  });
  const storage = new StorageManager({ intake: intake.files, paths: [join(home, 'media')], now });
  const removeAll = storage.removeAll.bind(storage);
  storage.removeAll = async (ids, who) => {
    removedMedia.push(...ids);
    await removeAll(ids, who);
    return ids.length;
  };
  let ddfed: DeaddropFed | null = null;
  const { services } = createComponents({
    deadDrops: () => ddfed,
    cfg,
    rules,
    store,
    storage,
    intake,
    identity,
    http,
    version: 'test',
    now,
    isEnding: () => false,
    log,
    staleMs,
    patienceMs,
    replace: {
      live: {
        notify: (userId, { envelope }) => void frames.push({ userId, type: 'message', envelope }),
        notifyEvent: (userId, frame) => void frames.push({ ...frame, userId }),
        openAmong: (users) => new Set(users),
      },
      ...(rooms && { rooms }),
    },
  });
  const { federation } = services;
  const take: DeadDropNeeds['take'] = (packet) => handle.take(packet);
  ddfed = openDeadDrops({ services, identity, folder: home, http, print: log, take });
  const received: string[] = [];
  const handle = createHandler(services, [
    ...discoveryRoutes(services, identity),
    any('config', 'open', () => ({ domain })),
    ...federationRoutes(services),
    ...accountEndRoutes(services),
    ...peerStateRoutes(services),
    ...mediaRoutes(services),
  ]);
  const server = createServer((req, res) => {
    received.push(`${req.method} ${req.url}`);
    void handle(req, res);
  });

  /** Opens the server on a new port, as if it had moved. */
  async function open(): Promise<void> {
    const port = await listen(server);
    for (const name of domains) resolver[name] = `http://127.0.0.1:${port}`;
  }

  async function goDark(): Promise<void> {
    server.close();
    server.closeAllConnections();
    if (server.listening) await once(server, 'close');
  }

  async function stop(): Promise<void> {
    await goDark();
    http.close();
    storage.close();
    store.close();
  }

  await open();
  t.after(async () => {
    await stop();
    rmSync(home, { recursive: true, force: true });
  });
  return {
    ...services,
    ...services.rules,
    ...services.delivery,
    ...services.federation,
    ...services.notices,
    folder: home,
    ddfed,
    identity,
    frames,
    lines,
    received,
    removedMedia,
    listen: open,
    goDark,
    stop,
    user(name: string, at = domain): string {
      const userId = `${name}:${at}`;
      store.createAccount(userId, { salt: '', hash: '' });
      return userId;
    },
    framesOf: (userId: string, type: string) =>
      frames.filter((frame) => frame.userId === userId && frame.type === type),
    heldBy: (userId: string): (Envelope | null)[] => historyOf(store, userId).map(({ envelope }) => envelope),
    idsHeldBy: (userId: string) => historyOf(store, userId).map(({ envelope }) => envelope?.msgId),
    /** Posts a body to another homeserver as it is, without what the sending code would add. */
    async post(to: string, route: string, body: object, headers: Record<string, string> = {}) {
      const response = await fetch(`${resolver[to]}${FED}${route}`, {
        method: 'POST',
        headers,
        body: JSON.stringify(body),
      });
      return { status: response.status, body: (await response.json()) as Record<string, unknown> };
    },
    /** Posts a body with a right signature, whatever it claims. */
    postSigned(to: string, route: string, body: object) {
      return this.post(to, route, federation.signFed(to, FED + route, body, domain));
    },
  };
}

/** Two homeservers with a user on each. */
export async function twoServers(t: TestContext, peerDomain = 'peer.test') {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test');
  const peer = await startHomeserver(t, network, peerDomain);
  return { network, ...network, home, peer, ann: home.user('ann'), bob: peer.user('bob') };
}

export { until } from '../../../../../tests/patience.ts';
