import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';

/** Ends a process without a word of warning, as when the power fails. Resolves when it is gone, also if it was before. */
export async function kill(
  child: ChildProcess | undefined,
  signal: NodeJS.Signals = 'SIGKILL',
): Promise<void> {
  if (!child || child.exitCode !== null || child.signalCode !== null) return;
  child.kill(signal);
  await once(child, 'exit');
}
