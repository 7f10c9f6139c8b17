/** The updater of the desktop application: finds and verifies releases by itself, and installs one when its user says so. */
import { createHash } from 'node:crypto';
import { chmodSync, createReadStream, existsSync, mkdirSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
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

/** One step of an update, told to the page. */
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

/** A name that stays in its folder on every system. */
export const safeName = (name: string): string =>
  name.replace(/[^\w. -]+/g, '_').replace(/^\.+/, '') || 'update';

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}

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

  const choose = () =>
    chooseRelease({
      feeds: namedFeeds(process.env.SERVER_UPDATE_FEED, MANIFEST),
      keys,
      isOurs: (product) => product.startsWith('server'),
      packageOf,
      timeoutMs: FEED_MS,
      fetch,
    });

  /** Old packages would fill the disk that also holds the homeserver's data. */
  async function removeOldPackages(): Promise<void> {
    for (const name of await readdir(folder)) {
      const path = join(folder, name);
      if (path === update.path || Date.now() - (await stat(path)).mtimeMs < DAY_MS) continue;
      await rmForce(path, () => {});
    }
  }

  /** Returns the verified package, with the entry that it was verified by. Until then an earlier one isn't touched. */
  async function fetchTo(
    name: string,
    offers: readonly Offer[],
    onProgress: (percent: number) => void,
  ): Promise<Pick<DesktopUpdate, 'path' | 'file'>> {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    chmodSync(folder, 0o700);
    await removeOldPackages();
    const path = join(folder, safeName(name));
    const used = await fetchPackage({
      offers,
      packageOf,
      file: `${path}.part`,
      // A mirror that sends a byte a minute must not keep the others from their turn.
      timeoutMs: UPDATE_POLL_MS,
      fetch,
      texts: { mismatch: 'SHA-256 не совпал — пакет повреждён/подменён' },
      onProgress,
      log: () => {},
    });
    replaceFile(`${path}.part`, path);
    return { path, file: packageOf(used.manifest) };
  }

  function releaseOf({ manifest }: Offer) {
    const { version, notes = '' } = manifest;
    return { info: { version: String(version), notes }, file: packageOf(manifest) };
  }

  async function check(): Promise<void> {
    update.state = 'checking';
    tell('checking');
    const { offers } = await choose();
    const [best] = offers;
    if (!best) return rest('none', { error: 'нет доступного манифеста' });
    const { info, file } = releaseOf(best);
    const { version, notes } = info;
    if (!isNewer(version, host.appVersion)) return rest('uptodate', { version });
    if (!file) return rest('none', { error: 'нет пакета под платформу' });

    Object.assign(update, { state: 'downloading', info, file, percent: 0 });
    tell('downloading', { version, percent: 0 });
    const fetched = await fetchTo(file.name, offers, (percent) => {
      update.percent = percent;
      tell('downloading', { percent });
    });
    Object.assign(update, fetched);
    update.state = 'ready';
    tell('ready', { version, notes });
  }

  /** A release that was withdrawn since must not be what the button installs weeks later. */
  async function replaceReady(): Promise<void> {
    const { offers } = await choose();
    const [best] = offers;
    if (!best || !isNewer(best.manifest.version, update.info?.version)) return;
    const { info, file } = releaseOf(best);
    if (!file) return;
    const fetched = await fetchTo(file.name, offers, () => {});
    Object.assign(update, { state: 'ready', info, ...fetched });
    tell('ready', info);
  }

  /** `auto`: the periodic check, which goes on when a release is ready and says only when a newer one has taken its place. */
  async function runUpdateCheck({ auto = false } = {}): Promise<Readonly<DesktopUpdate>> {
    const isReady = update.state === 'ready';
    if (update.state === 'downloading' || (isReady && !auto)) return update;
    running ??= (isReady ? replaceReady().catch(() => {}) : check())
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

  /** A package that has gone since, or is damaged, is downloaded again. */
  function missing() {
    if (update.state === 'ready') {
      Object.assign(update, { state: 'idle', path: null });
      void runUpdateCheck();
    }
    return { ok: false, error: 'обновление не загружено' } as const;
  }

  return {
    update: update as Readonly<DesktopUpdate>,
    runUpdateCheck,

    async installUpdate(): Promise<{ ok: true } | { ok: false; error: string }> {
      const { path, file } = update;
      try {
        // The package may have lain there for weeks, so it is checked once more.
        if (!path || !file || !existsSync(path) || (await hashOf(path)) !== file.sha256.toLowerCase())
          return missing();
        await installPackage(path, folder, host);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  };
}
