/** What every program does around its work: options, help, the start line, faults, signals. */
import { type ParseArgsOptionsConfig, parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import type { Service } from './service.ts';
import { readVersion } from './version.ts';

export type Options = ParseArgsOptionsConfig;
type Values<O extends Options> = ReturnType<typeof parseArgs<{ options: O; strict: true }>>['values'];

/** `openService` gives all of it; a program without HTTP ports needs only its end. */
export type Running = Pick<Service, 'closeAll' | 'closed'> &
  Partial<Pick<Service, 'ports' | 'boundPorts'>> & {
    /** More for the start line, such as "данные: /var/lib/node"; behind a line that the program writes itself. */
    readonly facts?: readonly string[];
    /** What the operator has to do or install before all of it works: a warning each. */
    readonly missing?: readonly string[];
  };

export interface Program<O extends Options> {
  /** In brackets before every line. */
  readonly name: string;
  /** What `--help` prints: what the program is for, its options and its environment variables. */
  readonly help: string;
  /** Of the program's own package, where that has one. */
  readonly version?: string;
  /** As `parseArgs` of `node:util` takes them. */
  readonly options?: O;
  /** A failure ends the process with its message. */
  readonly start: (options: Values<O>) => Promise<Running>;
  /** Where an operator chooses another port, as the message of a port that can't be opened names it. */
  readonly portSetting?: string;
  /** The program writes the line itself. */
  readonly ownStartLine?: boolean;
  /** Hears of errors that nobody caught, after which the program goes on; by default standard error does. */
  readonly onFault?: (kind: 'uncaughtException' | 'unhandledRejection', message: string) => void;
}

/** Resolves when the program runs. On SIGTERM and SIGINT it ends in order; a second SIGINT ends it at once. */
export async function runProgram<const O extends Options>(program: Program<O>): Promise<void> {
  const { name, help, version = readVersion(), ownStartLine = false } = program;
  const say = (line: string) => console.log(`[${name}] ${line}`);
  const warn = (line: string) => console.error(`[${name}] ${line}`);
  function fail(reason: string): never {
    // Written at once: the process ends with this line, which a service manager keeps.
    process.stderr.write(`[${name}] ⚠ сервер не запущен: ${reason}\n`);
    process.exit(1);
  }

  const values = readOptions(program.options, fail);
  if (values.help) {
    console.log(help.trim());
    return;
  }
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
    .start(values)
    .catch((error: unknown) => fail(`${errorMessage(error)}${isAboutPort(error) ? setting : ''}`));
  begin(running);
  const { ports = [], boundPorts = [], facts = [], missing = [] } = running;
  if (ports.length > 0 && boundPorts.length === 0) {
    running.closeAll();
    fail(`ни один порт не открылся (заняты или запрещены): ${ports.join(', ')}${setting}`);
  }
  const listens = boundPorts.length > 0 ? [`слушает порты: ${boundPorts.join(', ')}`] : [];
  const first = ownStartLine ? facts : [`Запуск v${version}`, ...listens, ...facts];
  if (first.length > 0) say(first.join(' · '));
  for (const line of missing) warn(`⚠ ${line}`);
}

/** Another program has it, or it takes more rights. */
const isAboutPort = (error: unknown): boolean =>
  error instanceof Error &&
  'code' in error &&
  ['EADDRINUSE', 'EACCES'].includes(String(error.code)) &&
  'port' in error;

function readOptions<O extends Options>(
  options: O | undefined,
  fail: (reason: string) => never,
): Values<O> & { help?: boolean } {
  try {
    const known = { ...options, help: { type: 'boolean', short: 'h' } } as const;
    return parseArgs({ options: known, strict: true }).values as Values<O> & { help?: boolean };
  } catch (error) {
    return fail(`параметр не понят (${errorMessage(error)}); все параметры показывает --help`);
  }
}
