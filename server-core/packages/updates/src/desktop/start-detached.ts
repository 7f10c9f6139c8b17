/** Starts a program that outlives this one. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';

/** Fails when it can't be started: this application must not end for an installer that never ran. */
export async function startDetached(program: string, options: readonly string[]): Promise<void> {
  const child = spawn(program, options, { detached: true, stdio: 'ignore', windowsHide: true });
  await once(child, 'spawn');
  child.unref();
}
