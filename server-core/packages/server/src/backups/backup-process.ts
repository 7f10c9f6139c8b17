/** A process that copies the database while the server goes on writing to it. */
import { statSync } from 'node:fs';
import { dirname, join } from 'node:path';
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

const { src, dst, before } = JSON.parse(process.argv[2] ?? '') as CopyTask;
const tell = (news: CopyNews) => process.send?.(news);
// The server was killed.
process.once('disconnect', () => process.exit());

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
process.disconnect();
