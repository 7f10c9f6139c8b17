/** What every program does around its work: help, ports, faults, signals. */
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import { isDatabaseBroken, isDiskFull } from '@tarvesk/platform';
import { outliveLog } from '@tarvesk/platform/outlive-log';
import type { Service } from './service.ts';

/** `openService` gives all of it; a program without HTTP ports needs only its end. */
export type Running = Pick<Service, 'closeAll' | 'closed'> &
  Partial<Pick<Service, 'ports' | 'boundPorts'>> & {
    /** For the line that ends the start, such as "данные: /var/lib/node". */
    readonly facts?: readonly string[];
  };

export interface Program {
  /** In brackets before every line. */
  readonly name: string;
  /** What `--help` prints: what the program is for, and the environment variables that are its settings. */
  readonly help: string;
  /** A failure ends the process with its message. */
  readonly start: () => Promise<Running>;
  /** Where an operator chooses another port, as the message of a port that can't be opened names it. */
  readonly portSetting?: string;
  /** Hears of errors that nobody caught, after which the program goes on; by default standard error does. */
  readonly onFault?: (kind: 'uncaughtException' | 'unhandledRejection', message: string) => void;
}

/** Resolves when the program runs. On SIGTERM and SIGINT it ends in order; a second SIGINT ends it at once. */
export async function runProgram(program: Program): Promise<void> {
  const { name, help } = program;
  const warn = (line: string) => console.error(`[${name}] ${line}`);
  function fail(reason: string): never {
    // Written at once: the process ends with this line, which a service manager keeps.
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

  // From the first moment: whoever reads that it runs may end it at once.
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

/** Another program has it, or it takes more rights. */
const isAboutPort = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  ['EADDRINUSE', 'EACCES'].includes(String(error.code)) &&
  'port' in error;

/** Where the system or the database engine says it in its own words only. */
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
