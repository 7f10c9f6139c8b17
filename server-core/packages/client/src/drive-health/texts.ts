/** The state of the distributed drive in words, Russian and English. */
import { type PluralForms, pluralRu } from '../text/plural-ru.ts';
import type { DriveHealthSummary, HealthIssue } from './summary.ts';

type Language = 'ru' | 'en';
/**
 * An entry may leave out the parameter when its sentence needs nothing from the issue, as
 * `recovering` does.
 */
type Say = (issue: HealthIssue) => string;

/**
 * The number is put before the form that `pluralRu` picks. Callers pass the forms in the order
 * used after 1, 2 and 5: "чанк", "чанка", "чанков". Another order would give wrong grammar without
 * a type error.
 */
const ru = (n: number, ...forms: PluralForms): string => `${n} ${pluralRu(n, forms)}`;
/**
 * Just the number 1 takes the bare word, so 0 gives "0 chunks" and 2 gives "2 chunks". It suits
 * only words whose plural is formed by adding "s".
 */
const en = (n: number, word: string): string => `${n} ${word}${n === 1 ? '' : 's'}`;

const chunksRu = ({ n }: HealthIssue): string => ru(n, 'чанк', 'чанка', 'чанков');
const drivesRu = ({ n }: HealthIssue): string => ru(n, 'хранилище', 'хранилища', 'хранилищ');
const chunksEn = ({ n }: HealthIssue): string => en(n, 'chunk');
/**
 * An issue without `names` gives an empty string, so the `drive-down` sentence then ends after its
 * colon.
 */
const namesOf = ({ names = [] }: HealthIssue): string => names.join(', ');

/**
 * The nested `Record` makes the type check fail when an issue code lacks a sentence in either
 * language. A new code therefore needs an entry under both `ru` and `en`.
 */
const TEXTS: Record<Language, Record<HealthIssue['code'], Say>> = {
  ru: {
    lost: (issue) => `${chunksRu(issue)} без живых копий — данные потеряны, если драйвы не вернутся`,
    'node-down': (issue) =>
      `Нода ${issue.addr} не отвечает${issue.n ? ` — ${chunksRu(issue)} в неизвестном состоянии` : ''}`,
    'drive-down': (issue) => `${drivesRu(issue)} без связи: ${namesOf(issue)}`,
    // The colon after the count keeps the rest of the sentence independent of the number: it reads
    // the same after "1 чанк" and "5 чанков".
    degraded: (issue) => `${chunksRu(issue)}: не хватает копий, сеть доливает недостающие`,
    // `min` goes into the sentence as it is, with no fallback, so an issue with this code has to
    // carry it. The short "мин" needs no plural form: 1 gives "до 1 мин", 15 gives "до 15 мин".
    waiting: (issue) =>
      `${chunksRu(issue)}: ждём возврата хранилища (до ${issue.min} мин), потом копии дольются`,
    recovering: () => 'Идёт перестроение: копии переливаются на другие хранилища',
    maint: (issue) => `${drivesRu(issue)} на плановом обслуживании — копии не переливаются`,
    // With the number at the end, no plural form has to be chosen.
    outdated: ({ n }) => `Устаревшие версии: ${n}`,
    'old-nodes': ({ n }) => `${ru(n, 'нода', 'ноды', 'нод')} старше 2.1.11 — статистику не отдают`,
  },
  en: {
    lost: (issue) => `${chunksEn(issue)} have no live copies — lost unless their drives come back`,
    'node-down': (issue) =>
      `Node ${issue.addr} is not responding${issue.n ? ` — ${chunksEn(issue)} in unknown state` : ''}`,
    'drive-down': (issue) => `${en(issue.n, 'drive')} offline: ${namesOf(issue)}`,
    degraded: (issue) => `${chunksEn(issue)} are missing copies, the network is re-replicating`,
    waiting: (issue) =>
      `${chunksEn(issue)}: waiting up to ${issue.min} min for the drive to return before re-replicating`,
    recovering: () => 'Recovery in progress: copies are being moved to other drives',
    maint: ({ n }) => `${en(n, 'drive')} in maintenance — no re-replication`,
    outdated: ({ n }) => `Outdated versions: ${n}`,
    'old-nodes': ({ n }) => `${en(n, 'node')} older than 2.1.11 — no statistics`,
  },
};

/**
 * Without a language the text is Russian, whereas `localizeSummary` defaults to English. A code
 * that has no entry at run time comes back as the code itself, so the user still sees something.
 */
export const issueText = (issue: HealthIssue, lang: Language = 'ru'): string =>
  TEXTS[lang === 'ru' ? 'ru' : 'en'][issue.code]?.(issue) ?? issue.code;

export const LEVEL_TEXT = {
  ru: { ok: 'В ПОРЯДКЕ', warn: 'ВНИМАНИЕ', err: 'ОШИБКА' },
  en: { ok: 'HEALTHY', warn: 'WARNING', err: 'ERROR' },
} as const;

/** Title and hint of each state of a chunk. */
export const STATE_TEXT = {
  ru: {
    clean: ['Цел', 'живы все копии'],
    recovering: ['Перестраивается', 'копия переливается'],
    waiting: ['Ждёт возврата', 'хранилище пропало недавно'],
    degraded: ['Не хватает копий', 'сеть доливает'],
    stale: ['Нет связи с нодой', 'состояние неизвестно'],
    lost: ['Потерян', 'живых копий нет'],
  },
  en: {
    clean: ['Healthy', 'all copies alive'],
    recovering: ['Recovering', 'copy being moved'],
    waiting: ['Waiting', 'drive went away recently'],
    degraded: ['Missing copies', 're-replicating'],
    stale: ['Node unreachable', 'state unknown'],
    lost: ['Lost', 'no live copies'],
  },
} as const;

/** Captions for the host's panel, which replaces {rf} and {n} by numbers. */
const PANEL_TEXT = {
  ru: {
    title: 'Здоровье сети',
    health: 'Состояние',
    drives: 'Хранилища',
    sharing: 'Раздаёт',
    paused: 'Пауза / обслуживание',
    up: 'На связи',
    down: 'Нет связи',
    chunks: 'Чанки',
    copies: 'у каждого {rf} копии',
    recovery: 'Перестроение',
    recIdle: 'Перестраивать нечего — у всех чанков {rf} копии.',
    recDone24: 'За сутки долито копий: {n}.',
    queue: 'в очереди',
    speed: 'скорость',
    eta: 'осталось',
    inflight: 'в работе',
    parallel: 'потоков',
    total: 'всего долито',
    nodes: 'Ноды-координаторы',
    netDrives: 'Хранилища сети',
    mine: 'моё',
    maint: 'обслуживание',
    pausedS: 'пауза',
    noData: 'Ноды пока не ответили.',
    old: 'старше 2.1.11',
    lastData: 'последние данные',
    healthy: 'целы',
    noChunks: 'Чанков пока нет',
  },
  en: {
    title: 'Network health',
    health: 'Status',
    drives: 'Drives',
    sharing: 'Sharing',
    paused: 'Paused / maintenance',
    up: 'Online',
    down: 'Offline',
    chunks: 'Chunks',
    copies: '{rf} copies each',
    recovery: 'Recovery',
    recIdle: 'Nothing to rebuild — every chunk has {rf} copies.',
    recDone24: 'Copies restored in the last 24 h: {n}.',
    queue: 'queued',
    speed: 'speed',
    eta: 'left',
    inflight: 'in flight',
    parallel: 'threads',
    total: 'restored total',
    nodes: 'Coordinator nodes',
    netDrives: 'Network drives',
    mine: 'mine',
    maint: 'maintenance',
    pausedS: 'paused',
    noData: 'No node has answered yet.',
    old: 'older than 2.1.11',
    lastData: 'last known data',
    healthy: 'healthy',
    noChunks: 'No chunks yet',
  },
} as const;

export interface LocalizedSummary extends DriveHealthSummary {
  /**
   * The language in which the texts really are, not the string that the caller passed.
   */
  readonly lang: Language;
  /**
   * Each issue keeps its fields and gains its sentence, so the result still fits wherever a plain
   * summary is expected.
   */
  readonly issues: readonly (HealthIssue & { readonly text: string })[];
  readonly labels: {
    /**
     * The English table sets the keys. `localizeSummary` may assign either table here, so a
     * caption missing from the Russian one fails the type check.
     */
    readonly ui: Readonly<Record<keyof (typeof PANEL_TEXT)['en'], string>>;
    readonly level: Readonly<Record<DriveHealthSummary['level'], string>>;
    /**
     * The fixed pair relies on `as const` at `STATE_TEXT`; without it the entries would be arrays
     * of any length and would not fit.
     */
    readonly states: Readonly<Record<keyof (typeof STATE_TEXT)['en'], readonly [string, string]>>;
  };
}

/**
 * Builds a new object and leaves the given summary and its issues unchanged. The label tables are
 * shared between all results, not copied, so a change to one would show up everywhere.
 */
export function localizeSummary(summary: DriveHealthSummary, language: string = 'en'): LocalizedSummary {
  // Just the exact string "ru" selects Russian; "RU" or "ru-RU" gives English.
  const lang = language === 'ru' ? 'ru' : 'en';
  // The summary is spread first, so that the issues with texts replace the plain ones.
  return {
    ...summary,
    lang,
    issues: summary.issues.map((issue) => ({ ...issue, text: issueText(issue, lang) })),
    labels: { ui: PANEL_TEXT[lang], level: LEVEL_TEXT[lang], states: STATE_TEXT[lang] },
  };
}
