/** The updater of the dead-drop node and the UDP relay node. */
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '@tarvesk/basics';
import type { Fetch } from '../fetch-limited.ts';
import { takenBack } from '../history.ts';
import { nextPause, PAUSE_TEXT } from '../schedule.ts';
import { confirmWhenWorking } from '../trial.ts';
import { type FoundRelease, findRelease } from './check.ts';
import { appWritable, installUpdate } from './install.ts';
import { feedsFor, type NodeProfile } from './profile.ts';

export { answersOn } from '../answers.ts';
export { duringLongWork } from '../trial.ts';
export { NODE, UDP_RELAY } from './profile.ts';

export interface NodeUpdateOptions {
  /** The `import.meta.url` of a module in the entry script's folder. */
  readonly entry: string;
  readonly version: string;
  /** The folder with the node's data. By default `data` in the release's folder. */
  readonly dataDir?: string;
  readonly log?: (line: string) => void;
  /** Whether the program answers on its own port. */
  readonly answers: () => Promise<boolean>;
  /** Further files and folders of the operator. */
  readonly keep?: readonly string[];
  readonly fetch?: Fetch;
  readonly exit?: (code: number) => void;
}

/** The folder of the release to which a script belongs. Null for a checkout of the repository: it is never updated. */
export function appDirOf({ bundle }: Pick<NodeProfile, 'bundle'>, entryPath: string): string | null {
  const app = dirname(dirname(dirname(dirname(entryPath))));
  try {
    const { name } = JSON.parse(readFileSync(join(app, 'package.json'), 'utf8'));
    return name === bundle ? app : null;
  } catch {
    return null;
  }
}

/** Starts the updater. Null for a program outside a release. */
export function startAutoUpdate(profile: NodeProfile, options: NodeUpdateOptions) {
  const { version, log = () => {}, fetch = globalThis.fetch } = options;
  const release = appDirOf(profile, fileURLToPath(options.entry));
  if (!release) return null;
  const app = release;
  const dataDir = options.dataDir ?? join(app, 'data');
  mkdirSync(dataDir, { recursive: true });
  const say = (line: string) => log(profile.tag + line);
  const writable = appWritable(profile, app);
  const refused = profile.folders(app).flatMap((folder) => takenBack(folder)?.text ?? []);
  const state = { lastCheck: 0, lastResult: refused[0] ?? '', nextAt: 0 };
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let stopped = false;

  function plan(ms: number): void {
    clearTimeout(timer);
    if (stopped) return;
    state.nextAt = Date.now() + ms;
    timer = setTimeout(() => void checkNow(), ms);
    timer.unref();
  }

  async function install(found: FoundRelease): Promise<boolean> {
    state.lastResult = `найдена v${found.version} — устанавливаю`;
    say(state.lastResult);
    const keep = [dataDir, ...(options.keep ?? [])];
    const problem = await installUpdate(found, { ...options, profile, app, keep, log, fetch });
    if (problem === undefined) return true;
    state.lastResult = `не удалось: ${problem}`;
    say(state.lastResult);
    return false;
  }

  /** Looks for a release and installs it. True when the process is about to end. */
  async function cycle(): Promise<boolean> {
    state.lastCheck = Date.now();
    try {
      const found = await findRelease(profile, version, fetch);
      if (typeof found !== 'string') return await install(found);
      state.lastResult = found;
    } catch (error) {
      state.lastResult = `ошибка проверки: ${errorMessage(error)}`;
      say(state.lastResult);
    }
    return false;
  }

  /** Looks for a release now. Joins a check that is running, since two must not use the update folder at once. */
  function checkNow(): Promise<void> {
    running ??= cycle().then((ending) => {
      running = undefined;
      if (!ending) plan(nextPause());
    });
    return running;
  }

  if (!writable) say(`⚠ ${profile.readOnly}; выполните sudo ./install.sh из свежего архива`);
  const endTrial = confirmWhenWorking({ profile, app, answers: options.answers, log: say });
  const firstSeconds = process.env[`${profile.env}_UPDATE_NOW`] ? 5 : 60;
  plan(firstSeconds * 1000);
  say(
    `автообновление включено: зеркал ${feedsFor(profile).length}, первая проверка через ${firstSeconds} с, затем раз в ${PAUSE_TEXT} (${profile.off}=0 — выключить)`,
  );

  return {
    status: () => ({ enabled: true, writable, ...state }),
    checkNow,
    stop() {
      stopped = true;
      clearTimeout(timer);
      endTrial();
    },
  };
}
