/** The two desktop programs, and how each is laid out for Electron to run. */
import { copyFileSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { publicKeyOf, releaseKey } from '../release/key.ts';
import { layCode } from '../release/lay-code.ts';
import { manifestOf, PACKAGES } from '../release/own-code.ts';
import { layDashboard, layNodePage } from './pages.ts';

const ROOT = join(import.meta.dirname, '../..');

export interface Application {
  readonly name: string;
  readonly title: string;
  readonly id: string;
  /** The program's package. `entries` are the modules of it that are started, the first one by Electron. */
  readonly package: string;
  readonly entries: readonly [string, ...string[]];
  readonly version: () => string;
  readonly layPage: (folder: string) => Promise<void>;
  /** Whether Node.js is packed with the program, for the further processes that it starts. */
  readonly bringsNode: boolean;
}

export const APPLICATIONS: readonly Application[] = [
  {
    name: 'homeserver',
    title: 'Tarvesk-Server',
    id: 'example.tarvesk.server',
    package: 'app',
    entries: ['src/main.js', 'src/runner/server-run.js'],
    version: () => readFileSync(join(PACKAGES, '../VERSION'), 'utf8').trim(),
    layPage: layDashboard,
    bringsNode: true,
  },
  {
    name: 'node',
    title: 'Tarvesk-Node',
    id: 'example.tarvesk.node',
    package: 'deaddrop',
    entries: ['src/window/main.js'],
    version: () => manifestOf('deaddrop').version,
    layPage: layNodePage,
    bringsNode: false,
  },
];

/** Lays a program out in a folder that Electron can run, and returns the folder. */
export async function layApplication(application: Application): Promise<string> {
  const { name, title, package: program, entries, layPage, bringsNode } = application;
  const folder = join(ROOT, 'dist/desktop-code', name);
  rmSync(folder, { recursive: true, force: true });
  await layCode({
    package: program,
    entries,
    folder,
    others: join(folder, 'node_modules'),
    version: application.version(),
    key: publicKeyOf(releaseKey(console.log)),
  });
  await layPage(join(folder, 'page'));
  cpSync(join(ROOT, 'app/build'), join(folder, 'build'), { recursive: true });
  if (bringsNode) {
    mkdirSync(join(folder, 'node'));
    copyFileSync(process.execPath, join(folder, 'node', process.platform === 'win32' ? 'node.exe' : 'node'));
  }
  const manifest = join(folder, 'package.json');
  const named = { name: title.toLowerCase(), productName: title, main: entries[0], dependencies: {} };
  writeFileSync(
    manifest,
    JSON.stringify({ ...JSON.parse(readFileSync(manifest, 'utf8')), ...named }, null, 2),
  );
  return folder;
}
