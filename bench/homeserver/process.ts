/** Programs under measurement run as processes of their own, so that the load does not slow them. */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { newToken, Store } from '@tarvesk/server';
import { kill } from '../../tests/kill.ts';
import { freePort } from '../../tests/ports.ts';

export const DOMAIN = 'bench.test';
export const ROOM = `!0123456789abcdef:${DOMAIN}`;
const HOMESERVER = new URL('../../server-core/packages/server/src/main.js', import.meta.url).pathname;

export interface Program {
  readonly port: number;
  readonly child: ChildProcess;
  stop(): Promise<void>;
}

export interface User {
  readonly userId: string;
  readonly token: string;
}

const programs: Program[] = [];
const folders: string[] = [];

/** Ends all programs and removes all folders. The runner calls it after each group, also after one that failed. */
export async function endAll(): Promise<void> {
  for (const program of programs.splice(0)) await program.stop();
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
}

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  folders.push(folder);
  return folder;
}

export function running(child: ChildProcess, port: number): Program {
  const program = { port, child, stop: () => kill(child) };
  programs.push(program);
  return program;
}

/** Starts a program, which is ready once it answers a request. */
export async function startProgram(
  script: string,
  port: number,
  env: Record<string, string>,
): Promise<Program> {
  const child = spawn(process.execPath, [script], { env, stdio: ['ignore', 'ignore', 'inherit'] });
  const program = running(child, port);
  for (;;) {
    if (child.exitCode !== null) throw new Error(`${script} ended with ${child.exitCode}`);
    const answer = await fetch(`http://127.0.0.1:${port}/health`).catch(() => null);
    if (answer) {
      await answer.arrayBuffer();
      return program;
    }
    await new Promise((next) => setTimeout(next, 5));
  }
}

/** Starts a floor: a script beside the measurement, which listens on `PORT`. */
export async function startBare(script: URL, env: Record<string, string> = {}): Promise<Program> {
  const port = await freePort();
  return startProgram(script.pathname, port, { PORT: String(port), ...env });
}

export async function startHomeserver(
  folder: string,
  env: Record<string, string> = {},
  port?: number,
): Promise<Program> {
  port ??= await freePort();
  return startProgram(HOMESERVER, port, {
    TARVESK_DOMAIN: DOMAIN,
    TARVESK_STORE: join(folder, 'store.sqlite'),
    TARVESK_PORTS: String(port),
    TARVESK_TLS_DIR: folder,
    ...env,
  });
}

/** Writes accounts straight into the store. Signing up would take long, since it hashes a password for each. */
export function addUsers(store: Store, count: number, domain = DOMAIN): User[] {
  return store._tx(() =>
    Array.from({ length: count }, (_, index) => {
      const userId = `user${index}:${domain}`;
      const token = newToken();
      store.createAccount(userId, { salt: '', hash: '', authV: 1 });
      store.putToken(token, userId);
      return { userId, token };
    }),
  );
}

/** Makes the group `ROOM`, which the first of its members owns. */
export function addGroup(store: Store, members: readonly User[]): void {
  const ids = members.map(({ userId }) => userId);
  const owner = ids[0] ?? '';
  const people = { creator: owner, owner, admins: [owner], members: ids, subscribers: [] };
  store.createRoom({
    id: ROOM,
    type: 'group',
    name: 'bench',
    gk: true,
    keyEpoch: 1,
    createdAt: 1,
    ...people,
  });
}

export function withStore<T>(folder: string, work: (store: Store) => T): T {
  const store = new Store(join(folder, 'store.sqlite'));
  try {
    return work(store);
  } finally {
    store.close();
  }
}

/** Bytes that the process has written to the disk so far. Null where the system does not tell. */
export function bytesWritten({ child }: Program): number | null {
  try {
    return Number(/^write_bytes: (\d+)$/m.exec(readFileSync(`/proc/${child.pid}/io`, 'utf8'))?.[1]);
  } catch {
    return null;
  }
}

export function residentBytes({ child }: Program): number {
  return Number(/^VmRSS:\s+(\d+) kB$/m.exec(readFileSync(`/proc/${child.pid}/status`, 'utf8'))?.[1]) * 1024;
}
