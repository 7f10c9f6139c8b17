/** A homeserver for route tests: a real store on a temporary file and a real HTTP server on a free port. */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createHttpClient } from '@tarvesk/platform';
import { listen } from '../../../../../tests/ports.ts';
import { hashPassword, newToken } from '../../src/accounts/index.ts';
import { createIntake } from '../../src/accounts/intake.ts';
import { type Config, loadConfig } from '../../src/config/index.ts';
import { createAskHome } from '../../src/federation/ask-home.ts';
import { createCallerLimit } from '../../src/federation/caller-limit.ts';
import type { Federation, PeerAnswer } from '../../src/federation/index.ts';
import { createHandler } from '../../src/http/handler.ts';
import type { Route } from '../../src/http/route.ts';
import { loadServerIdentity } from '../../src/identity.ts';
import { createRules } from '../../src/rules.ts';
import { createComponents } from '../../src/runtime/components.ts';
import { StorageManager } from '../../src/storage/index.ts';
import { Store } from '../../src/store/index.ts';

export const DOMAIN = 'here.test';
export const PASSWORD = 'password-1';
/**
 * The password is hashed once, when the module loads, and `user` gives this same credential to the
 * accounts that it creates, so further users cost no further hashing.
 */
const CREDENTIAL = hashPassword(PASSWORD);

interface TestReply {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: replies are looked into by the tests that know their form
  body: any;
}

interface RequestOptions {
  token?: string;
  body?: unknown;
  headers?: Record<string, string>;
}

/** Another homeserver, as this one sees it; null when it gives no answer. */
type Peer = (domain: string, path: string, body?: object) => PeerAnswer | null;

export type TestServices = ReturnType<typeof openServices>;

interface FixtureOptions {
  cfg?: Partial<Config>;
  /** Answers every request to another homeserver; without it none answers. */
  peer?: Peer;
  /** Operations that the test answers itself. */
  replace?: Parameters<typeof createComponents>[0]['replace'];
}

/**
 * Wires real components over files in `folder`, while `peer` answers the federation calls in place
 * of a network. The order of the steps follows their needs: the rules and the intake read from the
 * store, the storage takes files from the intake, and the components receive them together.
 */
function openServices(folder: string, { cfg: settings, peer = () => null, replace = {} }: FixtureOptions) {
  // Time stands still until a test changes `clock.now`. `now` reads the shared object at each
  // call, so a change reaches the store, the intake, the storage and the components at once.
  const clock = { now: Date.parse('2026-01-01') };
  const now = () => clock.now;
  const log = () => {};
  const cfg: Config = { ...loadConfig({}), domain: DOMAIN, ...settings };
  const store = new Store(join(folder, 'store.json'), { now, log });
  const rules = createRules(cfg, [DOMAIN, 'also.test'], store);
  const intake = createIntake({
    now,
    disk: () => ({ free: 2 ** 40, total: 2 ** 40 }),
    cameFrom: store.cameFrom,
  });
  const storage = new StorageManager({ intake: intake.files, paths: [join(folder, 'media')], now });
  // The gate admits a request under the origin peer.test and hands over its parsed body, so routes
  // for other servers can be called directly.
  const federation = {
    fedGate: async (_request, _path, readBody) => ({
      ok: true,
      origin: 'peer.test',
      body: (await readBody()) as Record<string, unknown>,
    }),
    federationGet: async (domain, path) => peer(domain, path),
    askHome: createAskHome(rules, async (domain, path) => peer(domain, path), createCallerLimit()),
    federationAsk: async (domain, path, body) => peer(domain, path, body),
    federationPost: async (domain, path, body) => {
      const answer = peer(domain, path, body);
      // Spreading null adds nothing, so a silent peer gives just `ok: false`. An answer with
      // status 404 keeps its status and also gives false.
      return { ...answer, ok: answer?.status === 200 };
    },
    // Any answer counts as a delivery here, even one with an error status; null alone makes it
    // fail.
    federateSend: async ({ to }) => ({ ok: peer(to, 'send') !== null }),
    fedOldestQueued: () => 0,
    resolveBaseUrl: async (domain) => `https://${domain}`,
    fedStaleMs: 86_400_000,
  } satisfies Partial<Federation>;
  // Federation is merged one operation at a time: a test that replaces a single one keeps the
  // others, which still ask `peer`.
  const { services } = createComponents({
    cfg,
    rules,
    store,
    storage,
    intake,
    identity: loadServerIdentity(join(folder, 'identity.json')),
    http: createHttpClient(),
    version: 'test',
    now,
    isEnding: () => false,
    log: () => {},
    replace: { ...replace, federation: { ...federation, ...replace.federation } },
  });
  return { ...services, clock };
}

/**
 * Routes come as a function because they need the services, which exist only once the folder has
 * been made. The caller must call `close`, or the server and the temporary folder stay behind.
 */
export async function startFixture(
  routes: (services: TestServices) => readonly Route[],
  options: FixtureOptions = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvesk-http-'));
  const services = openServices(folder, options);
  const server = createServer(createHandler(services, routes(services)));
  const port = await listen(server);

  /** A path without a leading slash lies under the client API. */
  async function request(
    method: string,
    path: string,
    { token, body, headers }: RequestOptions = {},
  ): Promise<TestReply> {
    const target = path.startsWith('/') ? path : `/_tarvesk/client/v1/${path}`;
    const response = await fetch(`http://127.0.0.1:${port}${target}`, {
      method,
      headers: { ...headers, ...(token && { authorization: `Bearer ${token}` }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    // The body is parsed as JSON whatever the status, so a reply without JSON rejects. File
    // contents and HEAD requests need a plain fetch to `port`.
    return { status: response.status, body: await response.json() };
  }

  return {
    ...services,
    services,
    port,
    request,
    /** Creates the account `name` with the password `PASSWORD`, and signs it in. */
    user(name: string, domain = DOMAIN) {
      const userId = `${name}:${domain}`;
      // A second call with the same name keeps the account and returns one more token for it.
      if (!services.store.hasAccount(userId))
        services.store.createAccount(userId, { ...CREDENTIAL, authV: 1 });
      const token = newToken();
      services.store.putToken(token, userId);
      return { userId, token };
    },
    // Open connections are cut first, since keep-alive ones would hold the server open. Storage
    // and store close before their folder is removed.
    async close(): Promise<void> {
      server.closeAllConnections();
      server.close();
      services.storage.close();
      services.store.close();
      rmSync(folder, { recursive: true });
    },
  };
}
