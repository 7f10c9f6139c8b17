/** The operator's page: one document that needs nothing but the node it came from. */
import { readFileSync } from 'node:fs';
import { FORMATS_SCRIPT } from './formats.ts';

export const STATUS_HTML = readFileSync(new URL('./status.html', import.meta.url), 'utf8').replace(
  '/* formats */',
  () => FORMATS_SCRIPT,
);
