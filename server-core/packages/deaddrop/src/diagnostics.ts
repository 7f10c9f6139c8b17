/** Keeps a log in the data folder that shows why a node has died: how much memory it took, and its last errors. */
import { appendFile, appendFileSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { MIB } from '@tarvesk/basics';

const MEMORY_EVERY_MS = 5 * 60_000;
/** The largest log. After that it is renamed to `.old`, and a new one begins. */
const MAX_BYTES = MIB;
const LAST_WORDS = /fatal error|heap|out of memory/i;

const mib = (bytes: number): string => `${Math.round(bytes / MIB)}M`;

function memoryLine(): string {
  const { rss, heapUsed, heapTotal, external, arrayBuffers } = process.memoryUsage();
  const heap = `${Math.round(heapUsed / MIB)}/${mib(heapTotal)}`;
  return `[mem] rss=${mib(rss)} heap=${heap} external=${mib(external)} arrayBuffers=${mib(arrayBuffers)}`;
}

export function keepDiagnostics(dataDir: string): void {
  const path = join(dataDir, 'crashes.log');
  const stamped = (text: string) => `${new Date().toISOString()} ${text.replace(/\n?$/, '\n')}`;

  if (process.report) {
    process.report.directory = dataDir;
    process.report.reportOnFatalError = true;
    // Crash reports leave out the environment, as some operators have secret keys there.
    process.report.excludeEnv = true;
  }

  const write = process.stderr.write.bind(process.stderr);
  process.stderr.write = (chunk: string | Uint8Array, ...rest: unknown[]): boolean => {
    const text = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString();
    try {
      if (LAST_WORDS.test(text)) appendFileSync(path, stamped(`[fatal] ${text}`));
    } catch {
      // A text that can't be written to the file still reaches the log of the service.
    }
    return Reflect.apply(write, process.stderr, [chunk, ...rest]);
  };

  function noteMemory(): void {
    try {
      const { size = 0 } = statSync(path, { throwIfNoEntry: false }) ?? {};
      if (size > MAX_BYTES) renameSync(path, `${path}.old`);
    } catch {
      // A log that can't be renamed goes on growing.
    }
    appendFile(path, stamped(memoryLine()), () => {});
  }
  setInterval(noteMemory, MEMORY_EVERY_MS).unref();
}
