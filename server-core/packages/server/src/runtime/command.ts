/** The frame of a command that an operator runs once: its options, `--help`, and an end that tells why. */
import { type ParseArgsOptionsConfig, parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';

export async function runCommand<const O extends ParseArgsOptionsConfig>(
  help: string,
  options: O,
  run: (
    values: ReturnType<typeof parseArgs<{ options: O }>>['values'],
    rest: readonly string[],
  ) => void | Promise<void>,
): Promise<void> {
  try {
    const known = { ...options, help: { type: 'boolean', short: 'h' } } as const;
    const { values, positionals } = parseArgs({ options: known, allowPositionals: true });
    if ('help' in values) console.log(help.trim());
    else await run(values as Parameters<typeof run>[0], positionals);
  } catch (error) {
    console.error(errorMessage(error));
    process.exitCode = 1;
  }
}
