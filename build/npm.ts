/** Runs npm's own scripts with Node.js. On Windows `npm` is a batch file, whose shell would cut names at blanks. */
import { dirname, join } from 'node:path';

export function npmCall(program: 'npm' | 'npx', args: readonly string[]): [command: string, args: string[]] {
  const { npm_execpath: npm } = process.env;
  return npm ? [process.execPath, [join(dirname(npm), `${program}-cli.js`), ...args]] : [program, [...args]];
}
