/** Lays out the pages of the desktop programs: scripts as browsers read them, styles and pictures. */
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PAGE_SCRIPT } from '@tarvesk/deaddrop';
import { type BuildOptions, build } from 'esbuild';

const ROOT = join(import.meta.dirname, '../..');
const APP = join(ROOT, 'app');
const NODE = join(ROOT, 'server-core/packages/deaddrop/src/window');

const COMMON = {
  bundle: true,
  charset: 'utf8',
  legalComments: 'none',
  logLevel: 'error',
} satisfies BuildOptions;

/** Makes the script that gives a window's page its bridge. It must be one file, since it can't load others. */
const layPreload = (source: string, folder: string): Promise<unknown> =>
  build({
    ...COMMON,
    entryPoints: [source],
    outfile: join(folder, 'preload.cjs'),
    platform: 'node',
    format: 'cjs',
    external: ['electron'],
  });

export async function layDashboard(folder: string): Promise<void> {
  const renderer = join(APP, 'renderer');
  mkdirSync(folder, { recursive: true });
  for (const file of ['index.html', 'styles.css', 'tk-chrome.css'])
    cpSync(join(renderer, file), join(folder, file));
  cpSync(join(APP, 'build/icon.png'), join(folder, 'icon.png'));
  await build({
    ...COMMON,
    entryPoints: ['dashboard.ts', 'tk-chrome.ts'].map((file) => join(renderer, file)),
    outdir: folder,
    platform: 'browser',
    format: 'iife',
    treeShaking: true,
  });
  await layPreload(join(APP, 'src/bridge/preload.ts'), folder);
}

/** Makes the node's page as one file that names the hash of its script, so that browsers run no other script in it. */
export async function layNodePage(folder: string): Promise<void> {
  mkdirSync(folder, { recursive: true });
  const page = readFileSync(join(NODE, 'page.html'), 'utf8').replace('/* shared */', () => PAGE_SCRIPT);
  const [, script = ''] = /<script>(.*)<\/script>/s.exec(page) ?? [];
  const hash = createHash('sha256').update(script).digest('base64');
  writeFileSync(join(folder, 'index.html'), page.replace('/* script hash */', `sha256-${hash}`));
  await layPreload(join(NODE, 'preload.ts'), folder);
}
