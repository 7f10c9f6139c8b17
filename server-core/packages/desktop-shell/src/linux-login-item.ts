/** Starts a program at login on Linux, by a file in the folder that all desktops read. */
import { mkdirSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomic } from '@tarvesk/platform/atomic-file';

/** Writes an argument as these files need it. A single "%" would have a meaning of its own there. */
const quoted = (argument: string): string =>
  `"${argument
    .replace(/[\\"`$]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

/** `command` is run at each login. With false the program is no longer started. */
export function setLinuxLoginItem(
  name: string,
  command: readonly string[] | false,
  folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart'),
): void {
  const file = join(folder, `${name}.desktop`);
  if (!command) {
    rmSync(file, { force: true });
    return;
  }
  mkdirSync(folder, { recursive: true });
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Exec=${command.map(quoted).join(' ')}`,
  ];
  writeFileAtomic(file, `${lines.join('\n')}\n`, 0o644);
}
