/** The live connections of a homeserver for tests, with a real database, a real HTTP server and real clients. */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { byPath } from '@tarvesk/service';
import { type Envelope, LIVE_PATH, RELAY_PATH } from '@tarvesk/wire';
import { WebSocket } from 'ws';
import { listen } from '../../../../../tests/ports.ts';
import { newToken } from '../../src/accounts/index.ts';
import { createIntake } from '../../src/accounts/intake.ts';
import { createRelayTickets } from '../../src/calls/relay-ticket.ts';
import { createRelayHub } from '../../src/calls/web-relay.ts';
import { createDelivery } from '../../src/delivery/index.ts';
import { createAskHome } from '../../src/federation/ask-home.ts';
import { createCallerLimit } from '../../src/federation/caller-limit.ts';
import type { Federation, FederationResult } from '../../src/federation/index.ts';
import { createPresence } from '../../src/presence/index.ts';
import { createClientHub } from '../../src/realtime/client-hub.ts';
import { createLive } from '../../src/realtime/live.ts';
import { createRules } from '../../src/rules.ts';
import { Store } from '../../src/store/index.ts';

export const ANN = 'ann:here';
export const BOB = 'bob:here';

// biome-ignore lint/suspicious/noExplicitAny: frames are looked into by the tests that know their form
export type Frame = any;

export type LiveServer = Awaited<ReturnType<typeof startLiveServer>>;

export async function startLiveServer(t: TestContext, { joinWithinMs = 10_000 } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvesk-live-'));
  const clock = { now: Date.parse('2026-01-01') };
  const now = () => clock.now;
  const store = new Store(join(folder, 'store.json'), { now });
  const rules = createRules({ domain: 'here', admins: [], trustedProxies: [] }, ['here'], store);
  const live = createLive({ store });

  const wakes: string[] = [];
  const wakePush = (userId: string) => void wakes.push(userId);
  const wakeClosed = (userId: string, device: string) => void wakes.push(`${userId}/${device}`);
  const counted = { delivered: 0 };
  /** What other homeservers answer. */
  const elsewhere = {
    send: async (_envelope: Envelope): Promise<FederationResult> => ({ ok: true }),
    get: async (_domain: string, _path: string): ReturnType<Federation['federationGet']> => null,
    ask: async (_domain: string, _path: string, _body: object): ReturnType<Federation['federationAsk']> =>
      null,
  };
  const federation = {
    federateSend: (envelope: Envelope) => elsewhere.send(envelope),
    askHome: createAskHome(rules, (domain, path) => elsewhere.get(domain, path), createCallerLimit()),
    federationAsk: (domain: string, path: string, body: object) => elsewhere.ask(domain, path, body),
  };
  const presence = createPresence({ store, live, rules, federation, now });
  const delivery = createDelivery({
    store,
    intake: createIntake({ now, disk: () => ({ free: 2 ** 40, total: 2 ** 40 }) }),
    rules,
    live,
    wakePush,
    mayPost: (roomId) => (roomId === 'invented' ? null : true),
    bumpDelivered: () => void counted.delivered++,
    federation,
    now,
  });
  const tickets = createRelayTickets(store);
  const relay = createRelayHub({ relayTicketOk: tickets.relayTicketOk, joinWithinMs, now });
  const hub = createClientHub({ store, live, presence, wakeClosed, now });

  const server = createServer();
  const upgrades = new Map([
    [LIVE_PATH, hub.handleUpgrade],
    [RELAY_PATH, relay.handleUpgrade],
  ]);
  server.on('upgrade', byPath(upgrades));
  const origin = `ws://127.0.0.1:${await listen(server)}`;

  t.after(() => {
    hub.close();
    relay.close();
    server.close();
    store.close();
    rmSync(folder, { recursive: true });
  });

  function login(userId: string, device?: string): string {
    if (!store.hasAccount(userId)) store.createAccount(userId, { salt: '', hash: '', authV: 2 });
    const token = newToken();
    store.putToken(token, userId);
    if (device) store.bindTokenDevice(token, device);
    return token;
  }

  return {
    clock,
    store,
    live,
    wakes,
    counted,
    elsewhere,
    presence,
    delivery,
    tickets,
    relay,
    hub,
    origin,
    login,
    /** Connects a device of the user. Resolves when it has got everything that waited for it. */
    async connect(userId: string, query: Record<string, string> = {}): Promise<TestClient> {
      const parameters = new URLSearchParams({ token: login(userId), ...query });
      const client = new TestClient(new WebSocket(`${origin}/_tarvesk/ws?${parameters}`));
      await once(client.socket, 'open');
      await client.settled();
      return client;
    },
  };
}

export class TestClient {
  readonly socket: WebSocket;
  frames: Frame[] = [];
  readonly closed: Promise<{ code: number; reason: string }>;
  #pings = 0;

  constructor(socket: WebSocket) {
    this.socket = socket;
    socket.on('message', (data) => this.frames.push(JSON.parse(String(data))));
    socket.on('error', () => {});
    this.closed = once(socket, 'close').then(([code, reason]) => ({ code, reason: String(reason) }));
  }

  /** The homeserver answers in order: after the answer to a ping nothing older is on its way. */
  async settled(): Promise<void> {
    const t = ++this.#pings;
    this.socket.send(JSON.stringify({ type: 'ping', t }));
    while (!this.frames.some((frame) => frame.type === 'pong' && frame.t === t))
      await once(this.socket, 'message');
    this.frames = this.frames.filter((frame) => frame.type !== 'pong');
  }

  /** The frames since the last call. */
  async take(): Promise<Frame[]> {
    await this.settled();
    return this.frames.splice(0);
  }

  async takeTypes(): Promise<string[]> {
    return (await this.take()).map(({ type }) => type);
  }
}

export const message = (fields: Partial<Envelope> = {}): Envelope => ({
  to: BOB,
  from: ANN,
  msgId: 'm1',
  body: 'sealed',
  ...fields,
});
