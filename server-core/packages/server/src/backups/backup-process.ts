/** The process that copies the databases for a snapshot while the server goes on writing to them. */
import { copyFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { copyDatabase, isDiskFull } from '@tarvesk/platform';
import { addBots, BOTS_FILE } from '../bots/copy.ts';

interface Copy {
  readonly src: string;
  readonly dst: string;
  /** The newest earlier copy. It is used when the source is damaged. */
  readonly before: string | undefined;
}

export interface CopyTask {
  readonly database: Copy;
  readonly list: Copy;
}

/**
 * What the process tells the server: null after each piece, and at the end the snapshot's size and what is missing in
 * it, or why there is no snapshot.
 */
export type CopyNews = null | { bytes: number; damage: string | null } | { error: string };

const { database, list } = JSON.parse(process.argv[2] ?? '') as CopyTask;
/** A message can't be sent once the server was killed. That is no error here: this process ends by itself then. */
const ignoreError = () => {};
const tell = (news: CopyNews) => process.send?.(news, undefined, undefined, ignoreError);
const go = () => tell(null);
// The server was killed, so nobody waits for this copy.
process.once('disconnect', () => process.exit());

try {
  const damages: string[] = [];
  await copyDatabase(database.src, database.dst, go);
  try {
    await addBots(database.dst, join(dirname(database.src), BOTS_FILE), database.before);
  } catch (error) {
    damages.push(`боты не скопированы: ${errorMessage(error)}`);
  }
  try {
    // The list of media files is copied after the database. So it also knows of files that have moved to the drive
    // meanwhile.
    await copyDatabase(list.src, list.dst, go);
  } catch (error) {
    if (isDiskFull(error)) throw error;
    damages.push(`список файлов не скопирован, перезапустите сервер: ${errorMessage(error)}`);
    rmSync(list.dst, { force: true });
    if (list.before) copyFileSync(list.before, list.dst);
  }
  tell({ bytes: statSync(database.dst).size, damage: damages.join('; ') || null });
} catch (error) {
  tell({ error: errorMessage(error) });
}
process.disconnect();
