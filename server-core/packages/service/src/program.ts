/** Runs a program: prints its help, reports why it can't start, logs its faults and ends it on a signal. */
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import { isDatabaseBroken, isDiskFull } from '@tarvesk/platform';
import { outliveLog } from '@tarvesk/platform/outlive-log';
import type { Service } from './service.ts';

/** A running program, as `openService` returns it. A program without HTTP ports gives only the fields for its end. */
export type Running = Pick<Service, 'closeAll' | 'closed'> &
  Partial<Pick<Service, 'ports' | 'boundPorts'>> & {
    /** Facts for the line that the program logs once it runs, such as "данные: /var/lib/node". */
    readonly facts?: readonly string[];
  };

export interface Program {
  /** The program's name, in brackets before every line of its log. */
  readonly name: string;
  /** What `--help` prints: what the program is for, and the environment variables that are its settings. */
  readonly help: string;
  /** When it throws, the process ends and the log has the error's text. */
  readonly start: () => Promise<Running>;
  /** The setting in which the operator can choose another port. He reads its name when the port can't be opened. */
  readonly portSetting?: string;
  /** Called with errors that nobody caught; the program goes on. By default they are written to standard error. */
  readonly onFault?: (kind: 'uncaughtException' | 'unhandledRejection', message: string) => void;
}

/** Resolves when the program runs. On SIGTERM and SIGINT it ends in order; a second SIGINT ends it at once. */
export async function runProgram(program: Program): Promise<void> {
  const { name, help } = program;
  const warn = (line: string) => console.error(`[${name}] ${line}`);
  function fail(reason: string): never {
    // The reason is written directly, since the process ends at once and the operator must find it in the log.
    process.stderr.write(`[${name}] ⚠ сервер не запущен: ${reason}\n`);
    process.exit(1);
  }

  if (asksForHelp(fail)) {
    console.log(help.trim());
    return;
  }
  outliveLog();
  const fault = program.onFault ?? ((kind, message) => warn(`${kind} (продолжаем): ${message}`));
  process.on('uncaughtException', (error) => fault('uncaughtException', errorMessage(error)));
  process.on('unhandledRejection', (reason) => fault('unhandledRejection', errorMessage(reason)));

  // Signals are heard from the first moment: an operator may end a program that is still starting.
  const { promise: started, resolve: begin } = Promise.withResolvers<Running>();
  const stop = async () => {
    const running = await started;
    running.closeAll();
    void running.closed.finally(() => process.exit(0));
  };
  process.once('SIGTERM', stop);
  process.once('SIGINT', stop);

  const setting = program.portSetting ? `; другой порт задаёт ${program.portSetting}` : '';
  const running = await program
    .start()
    .catch((error: unknown) =>
      fail(`${causeOf(error)}${errorMessage(error)}${isAboutPort(error) ? setting : ''}`),
    );
  begin(running);
  const { ports = [], boundPorts = [], facts = [] } = running;
  if (ports.length > 0 && boundPorts.length === 0) {
    running.closeAll();
    fail(`ни один порт не открылся (заняты или запрещены): ${ports.join(', ')}${setting}`);
  }
  if (facts.length > 0) console.log(`[${name}] ${facts.join(' · ')}`);
}

/** Whether the error says that a port is taken, or needs more rights. */
const isAboutPort = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  ['EADDRINUSE', 'EACCES'].includes(String(error.code)) &&
  'port' in error;

/** The cause in plain words, for errors that the system or SQLite describes only in technical terms. */
function causeOf(error: unknown): string {
  if (isDiskFull(error)) return 'на диске нет места: ';
  return isDatabaseBroken(error) ? 'База данных не открывается: ' : '';
}

function asksForHelp(fail: (reason: string) => never): boolean {
  try {
    const { help = false } = parseArgs({ options: { help: { type: 'boolean', short: 'h' } } }).values;
    return help;
  } catch (error) {
    return fail(`параметр не понят (${errorMessage(error)}); подсказку показывает --help`);
  }
}
