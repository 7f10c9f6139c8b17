/** Installs a node's newer release. Every refusal leaves the running one as it is. */
import { execFile } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '@tarvesk/basics';
import type { Fetch } from '../fetch-limited.ts';
import { fetchPackage } from '../fetch-package.ts';
import { takenBack } from '../history.ts';
import { installRelease, refuseToCarryAway } from '../install.ts';
import { unpackRelease } from '../staged-root.ts';
import { undoHalfInstalled } from '../start/guard.ts';
import { isOnTrial } from '../trial.ts';
import { type FoundRelease, packageOf } from './check.ts';
import type { NodeProfile } from './profile.ts';

const run = promisify(execFile);
const DOWNLOAD_MS = 300_000;
const PARSE_MS = 60_000;
const EXIT_AFTER_MS = 400;
/** Files and folders that a release brings. All others beside them are the operator's. */
const ENTRIES = ['packages', 'package.json', 'VERSION', 'install.sh'];

export interface NodeInstallation {
  readonly profile: NodeProfile;
  readonly version: string;
  readonly app: string;
  readonly keep: readonly string[];
  readonly log: (line: string) => void;
  readonly fetch: Fetch;
  readonly exit?: (code: number) => void;
}

export function appWritable({ probe }: NodeProfile, app: string): boolean {
  const file = join(app, probe);
  try {
    for (const folder of [app, join(app, 'packages')]) accessSync(folder, constants.W_OK);
    writeFileSync(file, '1');
    rmSync(file);
    return true;
  } catch {
    return false;
  }
}

/** Chooses an update folder on the release's own disk, since files can't be renamed from one disk to another. */
async function updateFolder({ folders, probe }: NodeProfile, app: string): Promise<string> {
  const [usual = '', beside = usual] = folders(app);
  const [source, target] = [join(usual, probe), join(app, probe)];
  try {
    await mkdir(usual, { recursive: true });
    writeFileSync(source, '1');
    renameSync(source, target);
    rmSync(target);
    return usual;
  } catch {
    await rm(source, { force: true }).catch(() => {});
    await mkdir(beside, { recursive: true });
    return beside;
  }
}

/** Whether a file of the old release can be copied into the new one, and replaces nothing there. */
function isMissing(old: string, name: string): boolean {
  const present = lstatSync(name, { throwIfNoEntry: false });
  return !present || (present.isDirectory() && lstatSync(old).isDirectory());
}

async function prepare(profile: NodeProfile, app: string, root: string): Promise<void> {
  const entry = join(root, profile.entry);
  const name = profile.entry.replace(/\.js$/, '');
  if (!existsSync(entry) || !existsSync(join(root, 'package.json')))
    throw new Error(`в архиве нет ${name} или package.json — отбой`);
  await run(process.execPath, ['--check', entry], { timeout: PARSE_MS }).catch((error: unknown) => {
    throw new Error(`${profile.entry}: проверка синтаксиса не прошла (${errorMessage(error)}) — отбой`);
  });
  // Files that only the old release has are copied into the new one.
  const packages = join(app, 'packages');
  if (statSync(packages, { throwIfNoEntry: false })?.isDirectory())
    await cp(packages, join(root, 'packages'), { recursive: true, filter: isMissing });
}

/** Installs a release. Returns why that failed, or undefined when it is in place and the process is about to end. */
export async function installUpdate(
  { version, offers, url }: FoundRelease,
  { profile, version: from, app, keep, log, fetch, exit = process.exit }: NodeInstallation,
): Promise<string | undefined> {
  const say = (line: string) => log(profile.tag + line);
  if (!appWritable(profile, app))
    return `${profile.folderWord} ${app} недоступен для записи — обновите systemd-юнит: sudo ./install.sh из свежего архива`;
  try {
    const folder = await updateFolder(profile, app);
    if (isOnTrial({ profile, app })) return `версия ${from} ещё не закреплена`;
    const refused = takenBack(folder);
    if (refused?.version === version) return refused.text;

    for (const place of profile.folders(app)) undoHalfInstalled(app, place);
    refuseToCarryAway(app, ENTRIES, keep);
    say(`найдена v${version} — скачиваю ${url}`);
    const [archive, stage] = [join(folder, 'pkg.zip'), join(folder, 'stage')];
    await fetchPackage({
      offers,
      packageOf,
      file: archive,
      timeoutMs: DOWNLOAD_MS,
      fetch,
      texts: {
        mismatch: 'SHA-256 не совпал с манифестом — отбой',
        refusal: (status) => `download HTTP ${status}`,
      },
      log: say,
    });
    const root = await unpackRelease(archive, stage, say).catch((error: unknown) => {
      throw new Error(`unzip: ${errorMessage(error)}`);
    });
    await prepare(profile, app, root);
    await installRelease({
      app,
      folder,
      root,
      entries: ENTRIES.filter((name) => existsSync(join(root, name))),
      version,
      from,
      keep,
      log: say,
    });
    for (const path of [archive, stage]) await rm(path, { recursive: true, force: true }).catch(() => {});
    say(`установлено v${version} — перезапуск (systemd поднимет заново)`);
    setTimeout(() => exit(profile.exitCode), EXIT_AFTER_MS);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}
