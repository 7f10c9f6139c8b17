/** Reads the commands of the operators' guide, so that tests can run them. */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const ROOT = fileURLToPath(new URL('../', import.meta.url));

/** The commands of one block of the guide: the n-th one after a heading. */
export function commandsOf(heading: string, block: number): string {
  const guide = readFileSync(join(ROOT, 'docs/operators.md'), 'utf8');
  const section = guide.slice(guide.indexOf(`\n${heading}\n`));
  return [...section.matchAll(/```sh\n(.+?)\n```/gs)][block]?.[1] ?? assert.fail(heading);
}

/** The commands with the test's folders in place of the guide's, and without those for system services. */
export const commandsIn = (commands: string, folder: string, config: string): string =>
  commands
    .replaceAll('/opt/tarvesk', ROOT)
    .replaceAll('/var/lib/tarvesk', folder)
    .replaceAll('/etc/tarvesk.json', config)
    .replace(/^ *(?:systemctl|chown) .+$/gm, 'true');
