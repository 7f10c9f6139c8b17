/** A start at login on Linux desktops: a file in the folder that all of them read. */
import { mkdirSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFileAtomic } from '@tarvesk/platform/atomic-file';

/** As the format of these files wants an argument; a "%" would be a field of its own there. */
const quoted = (argument: string): string =>
  `"${argument
    .replace(/[\\"`$]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

/** `command` is false to start it no longer. */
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
