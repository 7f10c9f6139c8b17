/** Sets when files move to the distributed drive, and which drives there belong to the administrators. */
import { refusal } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { asText, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { CACHE_HOURS, COLD_DAYS, GROUP_HOURS } from '../cold-tier/index.ts';
import type { TierSettings } from '../cold-tier/settings.ts';
import type { AdministrationNeeds } from './needs.ts';

const MAX_DRIVES = 16;

const oneOf =
  (choices: readonly number[]) =>
  (value: number): boolean =>
    choices.includes(value);

/** The numbers that can be changed, in the order in which they are checked. */
const NUMBERS = {
  days: [oneOf(COLD_DAYS), 'Порог: 0 (выкл), 1, 3, 5, 7, 14 или 30 дней'],
  minKb: [(kb: number) => kb >= 16 && kb <= 65_536, 'Минимальный размер: от 16 КБ до 64 МБ'],
  groupHours: [oneOf(GROUP_HOURS), 'Медиа групп → Drive: 1, 3, 6, 12 или 24 часа'],
  cacheHours: [oneOf(CACHE_HOURS), 'Кеш: 1, 3, 6, 12, 24 или 48 часов'],
} as const;

const idOf = (value: unknown): string => asText(value).trim().toLowerCase();
const labelOf = (value: unknown): string => asText(value).trim().slice(0, 60);

function changedDrives(
  drives: TierSettings['drives'],
  { add, remove, label }: Fields,
  now: number,
): TierSettings['drives'] {
  if (isFields(add) && add.id) {
    const id = idOf(add.id);
    if (!isHex64(id))
      throw refusal(
        'ID узла или диска — 64 шестнадцатеричных символа (см. приложение Tarvesk-Drive / страницу узла)',
      );
    if (drives.some((drive) => drive.id === id)) throw refusal('Этот диск уже добавлен', 409);
    if (drives.length >= MAX_DRIVES) throw refusal(`Не больше ${MAX_DRIVES} дисков`);
    return [...drives, { id, label: labelOf(add.label), addedAt: now }];
  }
  if (remove) {
    const id = idOf(remove);
    if (!drives.some((drive) => drive.id === id)) throw refusal('Такого диска нет', 404);
    return drives.filter((drive) => drive.id !== id);
  }
  if (isFields(label) && label.id) {
    const id = idOf(label.id);
    return drives.map((drive) => (drive.id === id ? { ...drive, label: labelOf(label.label) } : drive));
  }
  throw refusal('Нужно add | remove | label');
}

export function createTier({ settings, coldTier, now }: AdministrationNeeds) {
  return {
    choices: COLD_DAYS,
    state: coldTier.state,
    drives: coldTier.drivesStatus,

    change(given: Fields) {
      const changed: Fields = {};
      for (const [name, [fits, text]] of Object.entries(NUMBERS)) {
        if (given[name] === undefined) continue;
        const value = Number(given[name]);
        if (!fits(value)) throw refusal(text);
        changed[name] = value;
      }
      settings.change((draft) => {
        Object.assign(draft.tier, changed);
      });
      return coldTier.state();
    },

    run: () => coldTier.run({ force: true }),

    async checkDrive(value: unknown) {
      const id = idOf(value);
      if (!isHex64(id))
        throw refusal(
          'ID диска — 64 шестнадцатеричных символа (строка «ID этого диска» в приложении Tarvesk-Drive)',
        );
      return coldTier.checkDrive(id);
    },

    changeDrives(given: unknown) {
      const before = settings.adminCfg.tier.drives;
      const drives = changedDrives(before, fieldsOf(given), now());
      settings.change((draft) => {
        draft.tier.drives = drives;
      });
      const isIn = (list: TierSettings['drives'], { id }: { id: string }) =>
        list.some((drive) => drive.id === id);
      for (const drive of before) if (!isIn(drives, drive)) coldTier.pinClear(drive.id);
      for (const drive of drives) if (!isIn(before, drive)) coldTier.forget(drive.id);
      return coldTier.drivesStatus();
    },
  };
}
