/** Writes the modules that a page loads as plain scripts, each with one global: `node page-scripts.ts FOLDER`. */
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const SCRIPTS = [
  { module: 'layout-fix', global: 'LayoutFix' },
  { module: 'room-rights', global: 'TkRights' },
] as const;

const sources = fileURLToPath(new URL('../src/', import.meta.url));

export async function buildPageScripts(folder: string): Promise<void> {
  for (const { module, global } of SCRIPTS) {
    await build({
      entryPoints: [`${sources}${module}/index.ts`],
      outfile: `${folder}/${module}.js`,
      bundle: true,
      format: 'iife',
      globalName: global,
      platform: 'browser',
      charset: 'utf8',
    });
  }
}

if (import.meta.main) {
  const [folder] = process.argv.slice(2);
  if (!folder) throw new Error('Usage: node page-scripts.ts FOLDER');
  await buildPageScripts(folder);
}
