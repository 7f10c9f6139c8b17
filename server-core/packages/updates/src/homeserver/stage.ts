/** Prepares a release beside the running one, which stays untouched if that fails. */
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { isDiskFull } from '@tarvesk/platform';
import type { Fetch } from '../fetch-limited.ts';
import { fetchPackage } from '../fetch-package.ts';
import { unpackRelease } from '../staged-root.ts';
import { versionIn } from '../start/guard.ts';
import { packageOf, type UpdateCandidate } from './check.ts';
import { mergeConfigDefaults } from './config-defaults.ts';

const DOWNLOAD_MS = 10 * 60_000;
const ENTRY = 'packages/server/src/server.js';

export type StagedRelease = Awaited<ReturnType<typeof stage>>;

export interface Workshop {
  readonly app: string;
  readonly folder: string;
  readonly fetch: Fetch;
  readonly log: (line: string) => void;
}

async function proveWritable(app: string, folder: string): Promise<void> {
  const probe = join(folder, '.w');
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(probe, '1');
    await rm(probe);
  } catch (error) {
    if (isDiskFull(error)) throw new Error(`на диске нет места: ${errorMessage(error)}`);
    const user = process.env.USER || (process.getuid?.() ?? '?');
    throw new Error(
      `нет прав на запись в ${app} (сервис запущен от ${user}) — chown каталог пользователю сервиса или ReadWritePaths в unit: ${errorMessage(error)}`,
    );
  }
}

export async function stage(
  { version, url, offers }: UpdateCandidate,
  { app, folder, fetch, log }: Workshop,
) {
  await proveWritable(app, folder);
  log(`найдена версия ${version} — скачиваем ${url}`);
  const archive = join(folder, `tarvesk-server-${version.replace(/[^\w.-]/g, '_')}.zip`);
  try {
    await fetchPackage({
      offers,
      packageOf,
      file: archive,
      timeoutMs: DOWNLOAD_MS,
      fetch,
      texts: {
        mismatch: 'SHA-256 архива не совпал с манифестом — отбой',
        wrongSize: (length, size) => `размер ${length} ≠ ${size}`,
        refusal: (status) => `HTTP ${status} при скачивании`,
      },
      log,
    });
    const root = await unpackRelease(archive, join(folder, 'stage'), log);
    if (!existsSync(join(root, ENTRY))) throw new Error(`в архиве нет ${ENTRY}`);
    const ownVersion = versionIn(root) || version;
    if (ownVersion !== version) log(`внимание: VERSION в архиве ${ownVersion} ≠ ${version} в манифесте`);
    mergeConfigDefaults(process.env.TARVESK_CONFIG, join(root, 'packages/server/config.defaults.json'), log);
    return { root, version };
  } finally {
    await rm(archive, { force: true });
  }
}

/** Names that no release replaces: the operator's folders, and `start.mjs`, which brings the former release back. */
const NEVER_TOUCH = ['.updates', 'data', 'storage', 'node_modules_keep', 'start.mjs'];
const OPERATORS = /\.(config\.json|sqlite|db|json\.bak)$/;

export const releaseEntries = (root: string): string[] =>
  readdirSync(root).filter((name) => !NEVER_TOUCH.includes(name) && !OPERATORS.test(name));
