/** The one version text of this repository's programs. */
import { readFileSync } from 'node:fs';

export function readVersion(): string {
  try {
    return readFileSync(new URL('../../../VERSION', import.meta.url), 'utf8').trim();
  } catch {
    return 'dev';
  }
}
