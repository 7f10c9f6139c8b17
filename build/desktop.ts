/** `npm run app`: the desktop programs from this checkout, and their installers. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import { APPLICATIONS, type Application, layApplication } from './desktop/applications.ts';
import { npmCall } from './npm.ts';

const ROOT = join(import.meta.dirname, '..');
const ELECTRON = join(ROOT, 'node_modules/electron');
/**
 * The version is pinned because `npx` fetches this tool by name and version.
 */
const BUILDER = 'electron-builder@26.17.0';

const HELP = `
npm run app                    starts the desktop application
npm run app -- --browser       the same in an installed Chromium
npm run app -- --package       the installer for this system, in dist/desktop
                 --electron DIR  made with an unpacked Electron, as a folder

Each takes the program as its last word: homeserver (without one) or node.
`;

const NO_ELECTRON = `
The window needs Electron, whose program is not here yet. Get it once (about 120 MB):

  npx install-electron

Or look at the dashboard in an installed Chromium:

  npm run app -- --browser
`;

/**
 * Returns the path of Electron's program, or null when it isn't on disk. `path.txt` in the package
 * gives the program's name inside the folder, and without that file the name is `electron`.
 * ELECTRON_OVERRIDE_DIST_PATH replaces the folder but not the name.
 */
function electronProgram(): string | null {
  const { ELECTRON_OVERRIDE_DIST_PATH: folder = join(ELECTRON, 'dist') } = process.env;
  const named = join(ELECTRON, 'path.txt');
  const program = join(folder, existsSync(named) ? readFileSync(named, 'utf8') : 'electron');
  return existsSync(program) ? program : null;
}

/** Runs a program, and ends this process with its exit code. */
function run(command: string, args: readonly string[]): never {
  // Blocks until the program ends, which shares this terminal. Nothing after a call of `run` is
  // reached.
  const { status, error } = spawnSync(command, args, { stdio: 'inherit', cwd: ROOT });
  if (error) console.error(error.message);
  // `status` is null when the program could not be started or was ended by a signal, and the exit
  // code is then 1.
  process.exit(status ?? 1);
}

async function start(application: Application): Promise<void> {
  // Looked for before the layout, so that a missing Electron is reported without building anything
  // first.
  const program = electronProgram();
  if (!program) {
    console.error(NO_ELECTRON.trim());
    process.exit(1);
  }
  run(program, [await layApplication(application)]);
}

async function makeInstaller(application: Application, more: readonly string[]): Promise<void> {
  // The laid-out package.json has empty `dependencies`, so electron-builder is told the Electron
  // version, read here from the installed package.
  const { version } = JSON.parse(readFileSync(join(ELECTRON, 'package.json'), 'utf8'));
  const folder = await layApplication(application);
  // The two programs need separate folders: `npm run release` takes whatever installers it finds
  // in `dist/desktop` for the homeserver's.
  const output = join(ROOT, application.name === 'homeserver' ? 'dist/desktop' : 'dist/desktop-node');
  run(
    ...npmCall('npx', [
      '--yes',
      BUILDER,
      `--projectDir=${folder}`,
      `--config=${join(ROOT, 'build/desktop/packaging.mjs')}`,
      `--config.appId=${application.id}`,
      `--config.electronVersion=${version}`,
      `--config.directories.output=${output}`,
      ...more,
    ]),
  );
}

/**
 * `parseArgs` throws on an unknown option or a missing value. The message is then printed with the
 * help, and the exit code is 1.
 */
function given() {
  try {
    return parseArgs({
      allowPositionals: true,
      options: {
        browser: { type: 'boolean' },
        package: { type: 'boolean' },
        electron: { type: 'string' },
        help: { type: 'boolean', short: 'h' },
      },
    });
  } catch (error) {
    console.error(`${errorMessage(error)}\n${HELP}`);
    process.exit(1);
  }
}

const { values, positionals } = given();
if (values.help) {
  console.log(HELP.trim());
  process.exit(0);
}
/**
 * Without a word the program is the homeserver; `npm run app -- --package node` gives `node`.
 */
const [name = 'homeserver'] = positionals;
const application = APPLICATIONS.find((candidate) => candidate.name === name);
if (!application) {
  console.error(`There is no program ${name}: ${APPLICATIONS.map((known) => known.name).join(', ')}`);
  process.exit(1);
}
// `--package` is asked first, so it wins when `--browser` is given too.
if (values.package) {
  // `--electron` names an unpacked Electron, for a computer without a connection. It makes a folder and no installer.
  const { electron } = values;
  await makeInstaller(application, electron ? ['--dir', `--config.electronDist=${electron}`] : []);
} else if (values.browser) {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  // On Linux a window needs an X11 or a Wayland display. An empty variable counts as none.
  if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY) {
    console.error(
      'There is no screen here to open a window on. Without one, `npm start` runs the homeserver.',
    );
    process.exit(1);
  }
  // Imported only for this mode, so the others don't load the Chromium shell.
  const { runInBrowser } = await import('./desktop/in-browser.ts');
  await runInBrowser(application).catch((error: unknown) => {
    console.error(`Chromium can't open a window here: ${errorMessage(error).split('\n')[0]}`);
    process.exit(1);
  });
} else await start(application);
