/** The desktop application's updater: finds and verifies releases by itself, and installs one when the user says so. */
import { chmodSync, existsSync, mkdirSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DAY_MS, errorMessage } from '@tarvesk/basics';
import { isNewer, pickFile, type ReleaseManifest, UPDATE_PUBKEYS } from '@tarvesk/network/releases';
import { replaceFile } from '@tarvesk/platform/atomic-file';
import { chooseRelease, namedFeeds, type Offer } from '../choose-release.ts';
import type { Fetch } from '../fetch-limited.ts';
import { fetchPackage } from '../fetch-package.ts';
import { rmForce } from '../force-remove.ts';
import { type DesktopHost, installPackage } from './install.ts';

export const UPDATE_POLL_MS = 21_600_000;
export const FIRST_CHECK_MS = 8000;
const FEED_MS = 7000;
const MANIFEST = 'manifest-server.json';

type UpdateFile = NonNullable<ReturnType<typeof pickFile>>;

export interface DesktopUpdate {
  state: 'idle' | 'checking' | 'downloading' | 'ready';
  info: { version: string; notes: string } | null;
  file: UpdateFile | null;
  /** Where the verified package lies. */
  path: string | null;
  percent: number;
}

/** News for the dashboard page about one step of an update. */
export interface UpdateNotice {
  readonly kind: 'checking' | 'none' | 'uptodate' | 'downloading' | 'ready' | 'error';
  readonly state: DesktopUpdate['state'];
  readonly version?: string;
  readonly notes?: string;
  readonly percent?: number;
  readonly error?: string;
}

export interface DesktopUpdaterOptions {
  readonly host: DesktopHost;
  readonly notify: (notice: UpdateNotice) => void;
  readonly fetch?: Fetch;
  readonly keys?: string | readonly string[];
}

export type DesktopUpdater = ReturnType<typeof createDesktopUpdater>;

/** Makes a package's name safe, so that on no system it leads out of its folder. */
export const safeName = (name: string): string =>
  name.replace(/[^\w. -]+/g, '_').replace(/^\.+/, '') || 'update';

export function createDesktopUpdater({
  host,
  notify,
  fetch = globalThis.fetch,
  keys = UPDATE_PUBKEYS,
}: DesktopUpdaterOptions) {
  const folder = join(host.userDataDir, 'updates');
  const update: DesktopUpdate = { state: 'idle', info: null, file: null, path: null, percent: 0 };
  const packageOf = (manifest: ReleaseManifest) => pickFile(manifest, host.platform);
  let running: Promise<void> | undefined;

  const tell = (kind: UpdateNotice['kind'], more: Omit<UpdateNotice, 'kind' | 'state'> = {}) =>
    notify({ kind, state: update.state, ...more });

  function rest(kind: 'none' | 'uptodate' | 'error', more: Omit<UpdateNotice, 'kind' | 'state'>): void {
    update.state = 'idle';
    tell(kind, more);
  }

  /** Removes packages of former updates. They would fill the disk that also holds the homeserver's data. */
  async function removeOldPackages(): Promise<void> {
    for (const name of await readdir(folder)) {
      const path = join(folder, name);
      if (Date.now() - (await stat(path)).mtimeMs >= DAY_MS) await rmForce(path, () => {});
    }
  }

  /** Returns where the verified package lies. */
  async function fetchFrom(offers: readonly Offer[], name: string): Promise<string> {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    chmodSync(folder, 0o700);
    await removeOldPackages();
    const path = join(folder, safeName(name));
    await fetchPackage({
      offers,
      packageOf,
      file: `${path}.part`,
      // A download from an endlessly slow mirror ends after this time, and the next mirror is tried.
      timeoutMs: UPDATE_POLL_MS,
      fetch,
      texts: { mismatch: 'SHA-256 не совпал — пакет повреждён/подменён' },
      onProgress(percent) {
        update.percent = percent;
        tell('downloading', { percent });
      },
      log: () => {},
    });
    replaceFile(`${path}.part`, path);
    return path;
  }

  async function check(): Promise<void> {
    update.state = 'checking';
    tell('checking');
    const { offers } = await chooseRelease({
      feeds: namedFeeds(process.env.SERVER_UPDATE_FEED, MANIFEST),
      keys,
      isOurs: (product) => product.startsWith('server'),
      timeoutMs: FEED_MS,
      fetch,
    });
    const [best] = offers;
    if (!best) return rest('none', { error: 'нет доступного манифеста' });
    const { version, notes = '' } = best.manifest;
    if (!isNewer(version, host.appVersion)) return rest('uptodate', { version });
    const file = packageOf(best.manifest);
    if (!file) return rest('none', { error: 'нет пакета под платформу' });

    Object.assign(update, { state: 'downloading', info: { version, notes }, file, percent: 0 });
    tell('downloading', { version, percent: 0 });
    update.path = await fetchFrom(offers, file.name);
    update.state = 'ready';
    tell('ready', { version, notes });
  }

  async function runUpdateCheck(): Promise<Readonly<DesktopUpdate>> {
    if (update.state === 'downloading' || update.state === 'ready') return update;
    running ??= check()
      .catch((error: unknown) => {
        update.path = null;
        rest('error', { error: errorMessage(error) });
      })
      .finally(() => {
        running = undefined;
      });
    await running;
    return update;
  }

  return {
    update: update as Readonly<DesktopUpdate>,
    runUpdateCheck,

    async installUpdate(): Promise<{ ok: true } | { ok: false; error: string }> {
      const { path } = update;
      if (!path || !existsSync(path)) return { ok: false, error: 'обновление не загружено' };
      try {
        await installPackage(path, folder, host);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  };
}
