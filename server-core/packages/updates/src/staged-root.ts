/** Unpacks a release's archive and finds the release in it. */
import { existsSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { rmForce } from './force-remove.ts';
import { unzipTo } from './unzip.ts';

/** An archive may hold the release in one folder or directly. */
export async function unpackRelease(
  archive: string,
  stage: string,
  log: (line: string) => void,
): Promise<string> {
  if (!(await rmForce(stage, log))) throw new Error(`не удалось освободить ${stage}`);
  await mkdir(stage, { recursive: true });
  await unzipTo(archive, stage);
  const folders = (await readdir(stage, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  const [only] = folders;
  const inner = only && folders.length === 1 ? join(stage, only.name) : stage;
  return existsSync(join(inner, 'package.json')) ? inner : stage;
}
