/** Turns this repository's packages into JavaScript, line by line, so that a stack trace leads to the source. */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { dirname, extname, join } from 'node:path';

const ROOT = join(import.meta.dirname, '../..');
export const PACKAGES = join(ROOT, 'server-core/packages');

/** The folder of a package. Only that of the desktop application stands beside `server-core`. */
export const sourcesOf = (name: string): string => join(name === 'app' ? ROOT : PACKAGES, name);

export interface Manifest {
  name: string;
  version: string;
  exports: Record<string, string>;
  imports?: Record<string, Record<string, string>>;
  dependencies?: Record<string, string>;
  [field: string]: unknown;
}

export const manifestOf = (name: string): Manifest =>
  JSON.parse(readFileSync(join(sourcesOf(name), 'package.json'), 'utf8'));

const OURS = '@tarvesk/';

/** A package and all packages of this repository that it needs. */
export function packagesOf(name: string, found = new Set<string>()): Set<string> {
  if (found.has(name)) return found;
  found.add(name);
  for (const other of Object.keys(manifestOf(name).dependencies ?? {}))
    if (other.startsWith(OURS)) packagesOf(other.slice(OURS.length), found);
  return found;
}

/** Finds names of source files in imports and in the addresses of worker threads. */
const SOURCE_NAME = /(\bfrom |\bimport |\bimport\(|\bnew URL\()(['"])([^'"\n]+)\.ts\2/g;

const pointAtScripts = (code: string): string => code.replace(SOURCE_NAME, '$1$2$3.js$2');

function copyCode(from: string, to: string): void {
  for (const entry of readdirSync(from, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const source = join(entry.parentPath, entry.name);
    const target = join(to, source.slice(from.length));
    mkdirSync(dirname(target), { recursive: true });
    if (extname(source) === '.ts') {
      const script = target.replace(/ts$/, 'js');
      // A `.ts` and a `.js` of the same name would become one file, and one of them be lost.
      if (existsSync(source.replace(/ts$/, 'js'))) throw new Error(`${source}: a .js of the same name`);
      writeFileSync(script, pointAtScripts(stripTypeScriptTypes(readFileSync(source, 'utf8'))));
    } else if (extname(source) === '.js') writeFileSync(target, pointAtScripts(readFileSync(source, 'utf8')));
    else cpSync(source, target);
  }
}

/** Lays the package `name` into `folder`. */
export function layPackage(name: string, folder: string, version?: string): void {
  const { private: _, devDependencies: __, ...manifest } = manifestOf(name);
  mkdirSync(folder, { recursive: true });
  const text = JSON.stringify({ ...manifest, ...(version && { version }) }, null, 2);
  writeFileSync(join(folder, 'package.json'), text.replace(/\.ts"/g, '.js"'));
  for (const part of ['src', 'bin']) {
    const from = join(sourcesOf(name), part);
    if (existsSync(from)) copyCode(from, join(folder, part));
  }
}
