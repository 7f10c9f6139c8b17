import { withoutSlash } from '@tarvesk/basics';

/** The addresses of a list, each once and without the slash at its end. */
export const withoutSlashes = (bases: readonly unknown[]): string[] =>
  [...new Set(bases.map((base) => withoutSlash(String(base ?? ''))))].filter(Boolean);
