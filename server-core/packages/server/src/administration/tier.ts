/** When media files move to the distributed drive, and the administrator's own drives there. */
import { AppError } from '@tarvesk/platform';
import { asText, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import type { AdministrationNeeds } from './needs.ts';
import type { TierSettings } from './settings.ts';

const COLD_DAYS = [0, 1, 3, 5, 7, 14, 30];
const GROUP_HOURS = [1, 3, 6, 12, 24];
const CACHE_HOURS = [1, 3, 6, 12, 24, 48];
const MAX_DRIVES = 16;
const DRIVE_ID = /^[0-9a-f]{64}$/;

const refuse = (status: number, text: string): never => {
  throw new AppError(text, { status });
};
const oneOf =
  (choices: readonly number[]) =>
  (value: number): boolean =>
    choices.includes(value);

/** In the order in which a refusal names them. */
const NUMBERS = {
  days: [oneOf(COLD_DAYS), 'Порог: 0 (выкл), 1, 3, 5, 7, 14 или 30 дней'],
  minKb: [(kb: number) => kb >= 16 && kb <= 65_536, 'Минимальный размер: от 16 КБ до 64 МБ'],
  groupHours: [oneOf(GROUP_HOURS), 'Медиа групп → Drive: 1, 3, 6, 12 или 24 часа'],
  cacheHours: [oneOf(CACHE_HOURS), 'Кеш: 1, 3, 6, 12, 24 или 48 часов'],
} as const;

/** What a run reports, before the first. */
const NO_RUNS = {
  running: false,
  lastRun: 0,
  lastMoved: 0,
  lastMovedBytes: 0,
  lastError: null,
  lastDurationMs: 0,
  movedTotal: 0,
  movedBytesTotal: 0,
  errors: 0,
  deleteQueue: 0,
  pending: 0,
  groupMoved: 0,
  groupPending: 0,
  packs: 0,
  packedFiles: 0,
  repacked: 0,
  cacheDropped: 0,
  nextRun: 0,
};

const idOf = (value: unknown): string => asText(value).trim().toLowerCase();
const labelOf = (value: unknown): string => asText(value).trim().slice(0, 60);

function changedDrives(
  drives: TierSettings['drives'],
  { add, remove, label }: Fields,
  now: number,
): TierSettings['drives'] {
  if (isFields(add) && add.id) {
    const id = idOf(add.id);
    if (!DRIVE_ID.test(id))
      refuse(
        400,
        'ID узла или диска — 64 шестнадцатеричных символа (см. приложение Tarvesk-Drive / страницу узла)',
      );
    if (drives.some((drive) => drive.id === id)) refuse(409, 'Этот диск уже добавлен');
    if (drives.length >= MAX_DRIVES) refuse(400, `Не больше ${MAX_DRIVES} дисков`);
    return [...drives, { id, label: labelOf(add.label), addedAt: now }];
  }
  if (remove) {
    const id = idOf(remove);
    if (!drives.some((drive) => drive.id === id)) refuse(404, 'Такого диска нет');
    return drives.filter((drive) => drive.id !== id);
  }
  if (isFields(label) && label.id) {
    const id = idOf(label.id);
    return drives.map((drive) => (drive.id === id ? { ...drive, label: labelOf(label.label) } : drive));
  }
  return refuse(400, 'Нужно add | remove | label');
}

/** Nothing moves files yet: the settings are kept, drives show as out of reach, and a run is refused. */
export function createTier({
  settings,
  storage,
  now,
}: Pick<AdministrationNeeds, 'settings' | 'storage' | 'now'>) {
  const current = (): TierSettings => settings.adminCfg.tier ?? { days: 0, minKb: 256, drives: [] };

  function state() {
    const { days, minKb, drives, groupHours = 1, cacheHours = 6 } = current();
    const { usedBytes, count, coldBytes, coldCount, cachedCount } = storage.stats();
    return {
      days,
      minKb,
      drives: drives.length,
      groupHours,
      cacheHours,
      groupHoursOpts: GROUP_HOURS,
      cacheHoursOpts: CACHE_HOURS,
      hotBytes: usedBytes,
      hotCount: count - coldCount + cachedCount,
      coldBytes,
      coldCount,
      cachedCount,
      ...NO_RUNS,
    };
  }

  const drives = () =>
    current().drives.map((drive) => ({
      ...drive,
      online: false,
      kind: null,
      nodeId: null,
      free: 0,
      chunks: 0,
      drives: 0,
      serverBytes: 0,
      pinned: 0,
      have: null,
      reportAt: 0,
    }));

  return {
    choices: COLD_DAYS,
    state,
    drives,

    change(given: Fields) {
      const changed: Fields = {};
      for (const [name, [fits, text]] of Object.entries(NUMBERS)) {
        if (given[name] === undefined) continue;
        const value = Number(given[name]);
        if (!fits(value)) refuse(400, text);
        changed[name] = value;
      }
      settings.change((draft) => {
        draft.tier = { ...current(), ...changed };
      });
      return state();
    },

    run: (): never => refuse(503, 'Холодное хранилище на этом сервере не включено'),

    checkDrive(value: unknown) {
      if (!DRIVE_ID.test(idOf(value)))
        refuse(
          400,
          'ID диска — 64 шестнадцатеричных символа (строка «ID этого диска» в приложении Tarvesk-Drive)',
        );
      return { resolved: false };
    },

    changeDrives(given: unknown) {
      settings.change((draft) => {
        draft.tier = { ...current(), drives: changedDrives(current().drives, fieldsOf(given), now()) };
      });
      return drives();
    },
  };
}
