/** Runs homeservers as their own processes. A test starts, kills and moves them, and uses them over HTTP as apps do. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { bytesToHex, hexToBytes, randomHex, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalJson } from '@tarvesk/crypto/canonical-json';
import { ed25519Sign, sha256 } from '@tarvesk/crypto/primitives';
import { kill } from './kill.ts';
import { PATIENCE_MS } from './patience.ts';

const ENTRY = new URL('./homeserver-entry.ts', import.meta.url);
const CLIENT = '/_tarvesk/client/v1/';
const FEDERATION = '/_tarvesk/federation/v1/';

export type Json = Record<string, unknown>;
export type HomeserverProcess = ReturnType<typeof homeserverProcess>;
export type User = Awaited<ReturnType<HomeserverProcess['enter']>>;

/** `env` has those settings that have a variable. The homeserver runs from `start` on. */
export function homeserverProcess(
  t: { after(end: () => Promise<void>): void },
  domain: string,
  env: Record<string, string> = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'homeserver-'));
  let child: ChildProcess | undefined;
  let base = '';

  async function start(port: number): Promise<void> {
    base = `http://127.0.0.1:${port}`;
    const overrides = { port, storePath: join(folder, 'store.json'), federationAllowPrivate: true };
    const started = fork(ENTRY, {
      // A server under test must not ask anything of the real network.
      env: {
        DD_NODES: 'off',
        ...env,
        TARVESK_DOMAIN: domain,
        HOMESERVER_OVERRIDES: JSON.stringify(overrides),
      },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    child = started;
    const ended = once(started, 'exit').then(([code]) => {
      throw new Error(`${domain} ended with ${code}`);
    });
    await Promise.race([once(started, 'message'), ended]);
    ended.catch(() => {});
  }

  const drain = (name: 'drainOutbox' | 'drainScheduled') => async (): Promise<void> => {
    if (!child) throw new Error(`${domain} is not running`);
    child.send(name);
    await once(child, 'message');
  };

  async function request(path: string, body?: Json, token = ''): Promise<Json> {
    const response = await fetch(base + path, {
      headers: { authorization: `Bearer ${token}` },
      ...(body && { method: 'POST', body: JSON.stringify(body) }),
    });
    const reply = (await response.json()) as Json;
    if (!response.ok) throw new Error(`${domain}${path}: ${response.status} ${JSON.stringify(reply)}`);
    return reply;
  }

  /** Signs a user in. `way` is the route that gives the token. */
  async function enter(way: 'register' | 'login' | 'recover-seed', name: string, secrets: Json) {
    const userId = `${name}:${domain}`;
    const { token } = await request(CLIENT + way, { userId, ...secrets });
    const call = (path: string, body?: Json) => request(CLIENT + path, body, String(token));
    /** All that the inbox has. This reading confirms nothing, so the next one gets the same. */
    const inbox = () => call('inbox?device=phone&ack=1') as Promise<Record<string, Json[]>>;
    /** Opens the live link of one of the user's devices. */
    const connect = (query: Record<string, string>) =>
      new WebSocket(
        `${base.replace('http', 'ws')}/_tarvesk/ws?${new URLSearchParams({ token: String(token), ...query })}`,
      );
    /** Sends a request whose body or answer is no JSON. */
    const transfer = (path: string, init: RequestInit = {}) =>
      fetch(base + CLIENT + path, {
        ...init,
        headers: { ...init.headers, authorization: `Bearer ${token}` },
      });
    return { userId, call, inbox, connect, transfer };
  }

  /** Signs any request in this homeserver's name, so that another one accepts it. */
  function sign(target: string, route: string, body: Json): Json {
    const identity = JSON.parse(readFileSync(join(folder, 'server-identity.json'), 'utf8')) as Json;
    const [ts, n] = [Date.now(), randomHex(8)];
    const hash = bytesToHex(sha256(utf8(canonicalJson(body))));
    const text = ['tarvesk-fed-v1', domain, target, FEDERATION + route, ts, n, hash].join('|');
    const s = bytesToHex(ed25519Sign(hexToBytes(String(identity.edPriv)), utf8(text)));
    return { ...body, _fsig: { o: domain, ts, n, s } };
  }

  t.after(async () => {
    await kill(child);
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    domain,
    folder,
    get base() {
      return base;
    },
    start,
    kill: () => kill(child),
    /** The memory that the process uses. Only some systems tell it. */
    residentBytes(): number {
      const status = readFileSync(`/proc/${child?.pid}/status`, 'utf8');
      return Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1]) * 1024;
    },
    drainOutbox: drain('drainOutbox'),
    drainScheduled: drain('drainScheduled'),
    enter,
    register: (name: string) => enter('register', name, { authKey: randomHex(32) }),
    sign,
    federation: (route: string, body: Json) => request(FEDERATION + route, body),
  };
}

/** Reads again and again until the result fits: messages between servers take their time. */
export async function eventually<T>(read: () => Promise<T>, fits: (value: T) => unknown): Promise<T> {
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    const value = await read();
    if (fits(value)) return value;
    if (Date.now() > deadline) throw new Error(`it did not happen: ${JSON.stringify(value)}`);
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}
