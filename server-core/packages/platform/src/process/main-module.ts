/** Whether a module is the program itself or a part of another one. */
import { realpathSync } from 'node:fs';
import { pathToFileURL } from 'node:url';

/** Takes the module's `import.meta.url`. A program started through a symbolic link counts as well. */
export function isMain(moduleUrl: string): boolean {
  const entry = process.argv[1];
  if (!entry) return false;
  try {
    return pathToFileURL(realpathSync(entry)).href === moduleUrl;
  } catch {
    return false;
  }
}
