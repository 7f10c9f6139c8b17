import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';

/** Kills a process at once, as when the power fails. Resolves when it has ended, also if it had ended before. */
export async function kill(
  child: ChildProcess | undefined,
  signal: NodeJS.Signals = 'SIGKILL',
): Promise<void> {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  child.kill(signal);
  await once(child, 'exit');
}
