/** A thread that copies the database while the server goes on writing to it. */
import { statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { errorMessage } from '@tarvesk/basics';
import { copyDatabase } from '@tarvesk/platform';
import { addBots, BOTS_FILE } from '../bots/copy.ts';

export interface CopyTask {
  readonly src: string;
  readonly dst: string;
  /** The newest snapshot so far. */
  readonly before: string | undefined;
}

/** Null after each piece; at last what the snapshot lacks, or why there is none. */
export type CopyNews = null | { bytes: number; damage: string | null } | { error: string };

const { src, dst, before } = workerData as CopyTask;
const tell = (news: CopyNews) => parentPort?.postMessage(news);

try {
  await copyDatabase(src, dst, () => tell(null));
  let damage: string | null = null;
  try {
    await addBots(dst, join(dirname(src), BOTS_FILE), before);
  } catch (error) {
    damage = `боты не скопированы: ${errorMessage(error)}`;
  }
  tell({ bytes: statSync(dst).size, damage });
} catch (error) {
  tell({ error: errorMessage(error) });
}
