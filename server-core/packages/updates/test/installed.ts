/** A small release on the disk, and another one beside it that is ready to take its place. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { emptyFolder } from '../../../../tests/folder.ts';
import { type Installation, installRelease } from '../src/install.ts';

export type Tree = Record<string, string>;

export function lay(folder: string, files: Tree): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/** All files outside the updater's own folder. */
export function treeOf(folder: string): Tree {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  return Object.fromEntries(
    files
      .map(({ parentPath, name }) => join(parentPath, name).slice(folder.length + 1))
      .filter((name) => !name.startsWith('.updates'))
      .sort()
      .map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
  );
}

export const releaseFiles = (version: string, main = `console.log('${version} runs')`): Tree => ({
  VERSION: version,
  'package.json': `{"name":"tarvesk-server","version":"${version}","type":"module"}`,
  'packages/server/src/main.js': main,
  'packages/server/src/server.js': '',
  [`packages/server/src/only-${version}.js`]: '',
});

export function installed(t: TestContext, old: Tree = releaseFiles('1'), next: Tree = releaseFiles('2')) {
  const app = emptyFolder(t);
  const folder = join(app, '.updates');
  const root = join(folder, 'stage/tarvesk-server');
  lay(app, { ...old, 'data/store.sqlite': 'all messages' });
  lay(root, { ...next, NEWS: 'a name that the old release lacks' });
  const log: string[] = [];
  const installation: Installation = {
    app,
    folder,
    root,
    entries: ['NEWS', 'VERSION', 'package.json', 'packages'],
    version: '2',
    from: '1',
    keep: [join(app, 'data')],
    log: (line) => log.push(line),
  };
  return {
    app,
    folder,
    log,
    install: (changes: Partial<Installation> = {}) => installRelease({ ...installation, ...changes }),
    isPending: () => existsSync(join(folder, 'pending.json')),
  };
}
