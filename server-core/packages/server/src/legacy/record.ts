/** Answers questions about an owner's settings for the digital legacy, and changes nothing. */
import { DAY_MS } from '@tarvesk/basics';
import { asText, localOf } from '@tarvesk/wire';
import type { AccountRecord } from '../store/index.ts';
import type { LegacyRecord, Procedure, Trustee } from './types.ts';

export const CONFIRMATIONS_NEEDED = 2;
const USUAL_SILENCE_MONTHS = 3;
/** How many characters of the owner's name trustees are shown. They get the name without having asked for it. */
const MAX_NAME = 200;

export function legacyOf(account: Pick<AccountRecord, 'legacy'> | null): LegacyRecord | null {
  const record = account?.legacy as Partial<LegacyRecord> | null | undefined;
  return Array.isArray(record?.trustees) ? (record as LegacyRecord) : null;
}

export const procedureOf = (record: LegacyRecord): Procedure => record.proc ?? { stage: 'idle' };

export const heirOfLg = ({ trustees }: LegacyRecord): string | null =>
  trustees.find(({ role }) => role === 'heir')?.userId ?? null;

export const isAccepted = ({ status }: Trustee): boolean => status === 'accepted';

/** Whether the digital legacy is in force: two trustees have accepted, and one of them is the heir. */
export function legacyArmed({ trustees }: LegacyRecord): boolean {
  const accepted = trustees.filter(isAccepted);
  return accepted.length >= 2 && accepted.some(({ role }) => role === 'heir');
}

export const lastActiveOf = (record: LegacyRecord, lastSeen: number): number =>
  Math.max(lastSeen, record.setAt || 0, procedureOf(record).restartAt ?? 0);

export const silenceLimit = ({ silenceMonths }: LegacyRecord, monthMs: number): number =>
  (silenceMonths || USUAL_SILENCE_MONTHS) * monthMs;

/** What one trustee is shown of the procedure. It doesn't name the other trustees. */
export function dutySnap(
  owner: string,
  record: LegacyRecord,
  { userId, role, status }: Trustee,
  displayName?: unknown,
) {
  const proc = procedureOf(record);
  return {
    owner,
    name: asText(displayName).slice(0, MAX_NAME) || localOf(owner),
    role,
    status,
    stage: proc.stage,
    askedAt: proc.askedAt ?? null,
    waitUntil: proc.waitUntil ?? null,
    confirms: Object.keys(proc.confirms ?? {}).length,
    needed: CONFIRMATIONS_NEEDED,
    myAnswer: proc.answers?.[userId] ?? null,
    silenceMonths: record.silenceMonths,
    mode: record.mode,
    diedOn: proc.diedOn ?? null,
    doneAt: proc.doneAt ?? null,
    adminVetoed: Boolean(proc.adminVetoed),
    ...(role === 'heir' && { give: record.give, sealed: Boolean(record.sealed) }),
  };
}

/** Why a date of death can't be right. Null when it can be. */
export function validDiedOn(text: unknown, lastSeen: number, now: number): string | null {
  if (typeof text !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(text))
    return 'Укажите дату в формате ГГГГ-ММ-ДД';
  const midnight = Date.parse(`${text}T00:00:00Z`);
  // JavaScript reads February 30 as March 2, so the date is written out again and compared.
  const exists = !Number.isNaN(midnight) && new Date(midnight).toISOString().startsWith(text);
  if (!exists) return 'Нет такой даты';
  if (midnight > now) return 'Дата не может быть в будущем';
  if (lastSeen && midnight + DAY_MS <= lastSeen) return 'Дата раньше последней активности владельца';
  return null;
}
