/** Runs the homeserver in a process of its own. There is never a second one: both would write to the same data. */
import type { ChildProcess } from 'node:child_process';
import { errorMessage, HOUR_MS, within } from '@tarvesk/basics';
import type { RunnerMessage, RunnerRequest } from '../runner/messages.ts';
import type { StatusSnapshot } from '../runner/snapshot.ts';
import { eachLine } from './output-lines.ts';
import type { ServerState } from './status.ts';

const STOP_MS = 800;
const RESTART_MS = 1200;
/** How long a homeserver may finish its work once it has said that it is ending. */
const ORDERLY_END_MS = 3000;
const PAUSE_MS = 300;
const TICK_MS = 1000;
const SILENT_TICKS = 10;
/** A homeserver that has been silent for this many seconds is killed, and started again. */
const STUCK_TICKS = 300;
/** The pause between a crash and the next start. Each further crash within an hour doubles it. */
const AGAIN_MS = 5000;
const MOST_AGAIN_MS = 600_000;
const ANSWER_MS = 1000;

export interface SupervisorNeeds {
  /** Starts the homeserver's process with the present settings. */
  readonly fork: () => ChildProcess;
  readonly log: (line: string) => void;
  /** Called after each change of the state. */
  readonly changed: () => void;
}

export type Supervisor = ReturnType<typeof createSupervisor>;

interface Runner {
  readonly process: ChildProcess;
  readonly ended: Promise<void>;
  /** Kills a process that was asked to end and doesn't do so in time. */
  killer?: NodeJS.Timeout;
  /** Whether another start was asked for after the end of the process. Absent when it ends by itself, as in a crash. */
  next?: 'start' | 'rest';
  silentTicks: number;
}

function reportOf(message: Exclude<RunnerMessage, { type: 'fatal' }>) {
  if (message.type === 'ready') return message.info;
  const { type: _, ...report } = message;
  return report;
}

export function createSupervisor({ fork, log, changed }: SupervisorNeeds) {
  /** The homeserver's process, also while it is ending. */
  let runner: Runner | null = null;
  let error: string | null = null;
  let snapshot: StatusSnapshot | null = null;
  let pause: NodeJS.Timeout | undefined;
  let quitting = false;
  let crashes = 0;

  function fail(reason: string, line: string): void {
    error = reason;
    log(line);
  }

  function heard(message: RunnerMessage): void {
    if (message.type === 'fatal') {
      const reason = message.error || 'ошибка запуска';
      fail(reason, `✗ сервер не запустился: ${reason}`);
    } else {
      const status = reportOf(message);
      snapshot = status.running ? status : null;
      // A homeserver that could not start reports once more before it ends. The reason of its failure stays on the page.
      if (snapshot) error = null;
    }
    changed();
  }

  function ended(was: Runner, code: number | null, signal: NodeJS.Signals | null): void {
    clearTimeout(was.killer);
    runner = null;
    if (was.next === 'start') pause = setTimeout(startServer, PAUSE_MS);
    if (was.next) return;
    const how = signal ? `сигнал ${signal}` : code && `код ${code}`;
    if (!error && how) {
      const reason = `процесс завершился (${how})`;
      fail(reason, `✗ ${reason}`);
    }
    // A homeserver that has never served is not started again: it would only fail once more.
    if (snapshot || crashes > 0) startAgain(snapshot?.uptimeMs ?? 0);
    snapshot = null;
    changed();
  }

  function startAgain(uptimeMs: number): void {
    if (uptimeMs > HOUR_MS) crashes = 0;
    const ms = Math.min(AGAIN_MS * 2 ** crashes++, MOST_AGAIN_MS);
    log(`Новый запуск через ${ms / 1000} с`);
    pause = setTimeout(startServer, ms);
  }

  function startServer(): void {
    if (quitting) return;
    clearTimeout(pause);
    if (runner) {
      runner.next = 'start';
      end(runner, RESTART_MS);
      // The page stops showing the old homeserver's state: it serves nobody any more, and the new one may not start.
      snapshot = null;
      changed();
      return;
    }
    error = null;
    try {
      runner = follow(fork());
      log('Сервер запускается…');
      changed();
    } catch (cause) {
      notStarted(cause);
    }
  }

  function notStarted(cause: unknown): void {
    runner = null;
    fail(errorMessage(cause), `✗ не удалось запустить сервер: ${errorMessage(cause)}`);
    changed();
  }

  function follow(process: ChildProcess): Runner {
    const { promise, resolve } = Promise.withResolvers<void>();
    const started: Runner = { process, ended: promise, silentTicks: 0 };
    eachLine(process.stdout, log);
    eachLine(process.stderr, log);
    process.on('message', (message: RunnerMessage) => {
      started.silentTicks = 0;
      if (!started.killer && ['ready', 'status', 'fatal'].includes(Object(message).type)) heard(message);
    });
    process.on('error', (cause) => {
      // The process has started. Only a message or a signal didn't reach it, since it is ending.
      if (process.pid !== undefined) return;
      resolve();
      notStarted(cause);
    });
    process.on('exit', (code, signal) => {
      resolve();
      ended(started, code, signal);
    });
    return started;
  }

  /** Notices a homeserver that doesn't answer. Ticks are counted and not time, which passes while the computer sleeps. */
  setInterval(() => {
    if (!runner || runner.killer) return;
    runner.silentTicks++;
    if (runner.silentTicks === STUCK_TICKS && snapshot) runner.process.kill('SIGKILL');
    if (runner.silentTicks !== SILENT_TICKS) return;
    fail('сервер не отвечает', '✗ сервер не отвечает');
    changed();
  }, TICK_MS).unref();

  function end(asked: Runner, patienceMs: number): void {
    if (asked.killer) return;
    const { process } = asked;
    const killIn = (ms: number) => {
      clearTimeout(asked.killer);
      asked.killer = setTimeout(() => process.kill('SIGKILL'), ms);
    };
    killIn(patienceMs);
    process.once('disconnect', () => {
      if (process.exitCode === null && process.signalCode === null) killIn(ORDERLY_END_MS);
    });
    const request: RunnerRequest = { cmd: 'shutdown' };
    if (process.connected) process.send(request, () => {});
  }

  /** Asks the homeserver for its state now. Null when it doesn't answer. */
  async function ask(): Promise<StatusSnapshot | null> {
    const asked = runner?.process;
    if (!asked?.connected) return null;
    const { promise, resolve } = Promise.withResolvers<true>();
    asked.once('message', () => resolve(true));
    const request: RunnerRequest = { cmd: 'status' };
    asked.send(request, () => {});
    return (await within(ANSWER_MS, promise)) ? snapshot : null;
  }

  /** Ends the homeserver. Resolves when its process is gone. */
  async function stopServer(): Promise<void> {
    clearTimeout(pause);
    if (!runner) return;
    runner.next = 'rest';
    end(runner, STOP_MS);
    await runner.ended;
  }

  return {
    get state(): ServerState {
      return { alive: runner !== null && runner.next !== 'rest', error, snapshot };
    },
    ask,
    startServer,
    restartServer() {
      // Crashes are counted anew, since the operator may have removed their cause.
      crashes = 0;
      log('Перезапуск сервера…');
      startServer();
    },
    stopServer,
    get quitting() {
      return quitting;
    },
    /** Ends the homeserver, and lets it start no more. */
    quit() {
      quitting = true;
      return stopServer();
    },
  };
}
