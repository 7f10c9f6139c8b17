/** Runs devices as their own processes. When one ends, only its file is left. */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { eventually } from './homeserver-process.ts';

const HOST = new URL('./client-host.ts', import.meta.url);

export type HostProgram = Awaited<ReturnType<ReturnType<typeof hostPrograms>>>;

/** Returns a function that starts a device of the user by its id. */
export function hostPrograms(t: TestContext, userId: string, baseUrl: string) {
  const folder = mkdtempSync(join(tmpdir(), 'client-host-'));
  const children = new Set<ChildProcess>();
  t.after(() => {
    for (const child of children) child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  });

  return async (deviceId: string) => {
    const file = join(folder, deviceId);
    const settings = { file, name: deviceId, userId, baseUrl, deviceId };
    let child: ChildProcess;
    let ended: Promise<never>;
    const answer = async () => (await Promise.race([once(child, 'message'), ended]))[0];

    async function start(): Promise<void> {
      child = fork(HOST, { env: { ...process.env, CLIENT_HOST: JSON.stringify(settings) } });
      children.add(child);
      ended = once(child, 'exit').then(() => {
        throw new Error(`${deviceId} has ended`);
      });
      ended.catch(() => {});
      await answer();
    }
    async function call(operation: string, ...args: unknown[]): Promise<unknown> {
      child.send([operation, ...args]);
      const { error, result } = await answer();
      if (error) throw new Error(error);
      return result;
    }
    async function kill(): Promise<void> {
      child.kill('SIGKILL');
      await once(child, 'exit');
    }
    const stored = () => JSON.parse(readFileSync(file, 'utf8'));
    await start();
    return {
      userId,
      start,
      call,
      kill,
      fingerprint: (): string => stored().state.fingerprint,
      /** The texts in the device's file, once it has all of `texts`. */
      shows: (...texts: string[]): Promise<string[]> =>
        eventually(
          async () => {
            await call('commit', { force: true });
            return stored().shown as string[];
          },
          (shown) => texts.every((text) => shown.includes(text)),
        ),
    };
  };
}
