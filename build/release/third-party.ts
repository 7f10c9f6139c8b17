/** Copies from the installed packages of others exactly the files that a program loads. */
import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';

const ROOT = join(import.meta.dirname, '../..');
const INSTALLED = /^node_modules\/((?:@[^/]+\/)?[^/]+)\//;

/** `entries` are the program's first modules: its own and those of its threads. */
export async function layThirdParty(entries: readonly string[], nodeModules: string): Promise<void> {
  const { metafile } = await build({
    entryPoints: [...entries],
    absWorkingDir: ROOT,
    bundle: true,
    write: false,
    outdir: 'unused',
    metafile: true,
    platform: 'node',
    format: 'esm',
    // Without this list the bundler adds the condition "module", and finds other files than Node.js does.
    conditions: ['node-addons'],
    // Electron itself provides this module.
    external: ['electron'],
    logLevel: 'error',
  });
  const files = new Set<string>();
  for (const input of Object.keys(metafile.inputs)) {
    const name = INSTALLED.exec(input)?.[1];
    if (!name) continue;
    files.add(input);
    files.add(`node_modules/${name}/package.json`);
    for (const license of ['LICENSE', 'LICENSE.md', 'license'])
      if (existsSync(join(ROOT, 'node_modules', name, license))) files.add(`node_modules/${name}/${license}`);
  }
  for (const file of files) {
    const target = join(nodeModules, file.slice('node_modules/'.length));
    mkdirSync(dirname(target), { recursive: true });
    cpSync(join(ROOT, file), target);
  }
}
