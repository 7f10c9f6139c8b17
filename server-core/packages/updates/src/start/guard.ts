/** Runs before a release is loaded, and brings the former one back if this one is half installed or doesn't stay up. */
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Profile } from '../profiles.ts';
import { undoExchange } from './exchange.ts';
import { JOURNAL, PENDING, type Pending, REFUSED, type Refused, readRecord, writeJson } from './records.ts';

const DAY_MS = 86_400_000;

export interface GuardOptions {
  readonly profile: Profile;
  /** The folder of the release. */
  readonly app: string;
  readonly log: (line: string) => void;
}

/** `trial` is the record of a release on trial, with this start counted. After "rollback" the process has to end. */
export type GuardAnswer =
  { readonly trial: Partial<Pending>; readonly folder: string } | { readonly trial?: undefined } | 'rollback';

export function versionIn(folder: string): string | undefined {
  try {
    return readFileSync(join(folder, 'VERSION'), 'utf8').trim();
  } catch {
    return undefined;
  }
}

const textOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
const namesIn = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder) : []);

/** Undoes an interrupted installation. The next one would otherwise delete the old release's files, which wait here. */
export function undoHalfInstalled(app: string, folder: string): void {
  if (!existsSync(join(folder, JOURNAL))) return;
  const { root = 'stage', entries = [], added = [] } = readRecord<Pending>(folder, JOURNAL) ?? {};
  undoExchange({ app, root: join(folder, root), prev: join(folder, 'prev'), entries, added });
  rmSync(join(folder, JOURNAL));
}

export function bootGuard({ profile, app, log }: GuardOptions): GuardAnswer {
  const say = (line: string) => log(profile.tag + line);
  const folders = profile.folders(app);

  const torn = folders.find((folder) => existsSync(join(folder, JOURNAL)));
  if (torn) {
    try {
      undoHalfInstalled(app, torn);
      say('установка обновления была прервана — прежняя версия на месте');
    } catch (error) {
      say(`установка обновления была прервана, вернуть прежнюю версию не удалось: ${textOf(error)}`);
    }
  }

  if (profile.off && process.env[profile.off] === '0') return {};
  const folder = folders.find((folder) => existsSync(join(folder, PENDING)));
  if (!folder) return {};
  const file = join(folder, PENDING);
  const record = readRecord<Pending>(folder, PENDING);
  const running = versionIn(app);
  // The running release was installed by hand since, and isn't on trial.
  const foreign = running !== undefined && record?.version !== running;
  const prev = join(folder, 'prev');
  // An earlier start may have been interrupted while it brought the old release back: `VERSION` may be the old one.
  const returning = record !== undefined && existsSync(join(folder, `failed-${record.version}`));
  if (!record || (foreign && !returning)) {
    rmSync(file, { force: true });
    return {};
  }

  const { version = '', from = '', entries = namesIn(prev), added = [], hung } = record;
  const count = (record[profile.counter] ?? 0) + 1;
  if (returning || ((hung || count > profile.starts) && existsSync(prev))) {
    say(
      hung
        ? `версия ${version} зависла при запуске → откат на ${from}`
        : profile.texts.failing(version, from),
    );
    try {
      undoExchange({ app, root: join(folder, `failed-${version}`), prev, entries, added });
      rmSync(file, { force: true });
    } catch (error) {
      say(`откат не удался: ${textOf(error)}`);
      return 'rollback';
    }
    try {
      const refused: Refused = { version, until: Date.now() + DAY_MS };
      writeJson(join(folder, REFUSED), refused);
    } catch (error) {
      say(`версия ${version} не записана как неудачная: ${textOf(error)}`);
    }
    return 'rollback';
  }

  const counted = { ...record, [profile.counter]: count };
  try {
    writeJson(file, counted);
  } catch {
    // A full disk must not keep the program from starting. This start just isn't counted.
  }
  return { trial: counted, folder };
}
