/** Finds text that was typed with the wrong keyboard layout: on the other one it reads much better. */
import { convert, score } from './score.ts';
import { LANGUAGES, type Lang } from './tables.ts';

interface Verdict {
  readonly text: string;
  readonly from: Lang;
  readonly to: Lang;
  /** How much better the corrected text reads: from 0 to 1, with two decimals. */
  readonly confidence: number;
}

export interface Suggestion extends Verdict {
  /** How many words were moved to the other layout. */
  readonly words: number;
}

const MIN_LETTERS = 3;
const LEAD = 0.28;
const READS_WELL = 0.5;
/** A word that reads this much better as typed stays: an English "ok" in a Russian message. */
const KEEP_MARGIN = 0.2;
const ALONE_LETTERS = 5;
const ALONE_CONFIDENCE = 0.45;
const SHORT_WORD = 3;

/** Links, user ids, numbers and code stay as typed. */
const SKIP_TOKEN = /^[a-z][a-z0-9+.-]*:\/\/|^[a-z0-9_.-]+:[a-z0-9.-]+\.[a-z]{2,}$|[@0-9{}<>=\\]|^[/#$`]/i;
const LATIN_KEYS = /^[a-z,.'[\];]+$/i;
const RUSSIAN_LETTERS = /^[а-яё]+$/i;

const other = (lang: Lang): Lang => (lang === 'ru' ? 'en' : 'ru');
const countLetters = (text: string): number => text.match(/[a-zа-яё]/gi)?.length ?? 0;

/** Corrects a text in one script if it reads much better on the other layout, else gives null. */
export function judge(text: string): Verdict | null {
  const russian = LANGUAGES.ru.letter.test(text);
  if (russian === LANGUAGES.en.letter.test(text) || countLetters(text) < MIN_LETTERS) return null;
  const from = russian ? 'ru' : 'en';
  const to = other(from);
  const converted = convert(text, to);
  const reads = score(converted, to);
  const lead = reads - score(text, from);
  if (lead < LEAD || reads < READS_WELL) return null;
  return { text: converted, from, to, confidence: Math.round(lead * 100) / 100 };
}

/** A message cut into words and the white space between them, in turn. */
interface Message {
  readonly parts: readonly string[];
  /** The places of the words that may be changed. */
  readonly judgeable: readonly number[];
}

function cut(input: string): Message {
  const parts = input.split(/(\s+)/);
  const judgeable = [...parts.keys()].filter((i) => i % 2 === 0 && parts[i] && !SKIP_TOKEN.test(parts[i]));
  return { parts, judgeable };
}

function readsAsTyped(token: string, converted: string, { from, to }: Verdict): boolean {
  return countLetters(token) >= 2 && score(token, from) - score(converted, to) > KEEP_MARGIN;
}

function convertWhole({ parts, judgeable }: Message, verdict: Verdict): Suggestion | null {
  const fixed = [...parts];
  let words = 0;
  for (const i of judgeable) {
    const token = parts[i] ?? '';
    const converted = convert(token, verdict.to);
    if (readsAsTyped(token, converted, verdict)) continue;
    fixed[i] = converted;
    words++;
  }
  return words > 0 ? { ...verdict, text: fixed.join(''), words } : null;
}

/** Corrects a word that is too short to be rated, if that gives a common short word. Else null. */
function shortWord(token: string, to: Lang): string | null {
  const typed = to === 'ru' ? LATIN_KEYS : RUSSIAN_LETTERS;
  if (token.length > SHORT_WORD || !typed.test(token)) return null;
  const converted = convert(token, to);
  return LANGUAGES[to].shortWords.has(converted.toLowerCase()) ? converted : null;
}

/** Corrects a message of which only some words were typed with the wrong layout: first the clear ones, then the short words. */
function convertSome({ parts, judgeable }: Message): Suggestion | null {
  const replaced = new Map<number, Verdict>();
  for (const i of judgeable) {
    const token = parts[i] ?? '';
    const verdict = countLetters(token) >= ALONE_LETTERS ? judge(token) : null;
    if (verdict && verdict.confidence >= ALONE_CONFIDENCE) replaced.set(i, verdict);
  }
  const verdicts = [...replaced.values()];
  const to = verdicts.at(-1)?.to;
  if (!to) return null;
  const text = parts.map((part, i) => replaced.get(i)?.text ?? shortWord(part, to) ?? part).join('');
  const confidence = verdicts.reduce((highest, verdict) => Math.max(highest, verdict.confidence), 0);
  return { text, from: other(to), to, confidence, words: replaced.size };
}

/** The corrected message, or null when nothing needs fixing. */
export function suggest(input?: string | null): Suggestion | null {
  const message = cut(input ?? '');
  if (message.judgeable.length === 0) return null;
  const verdict = judge(message.judgeable.map((i) => message.parts[i]).join(' '));
  return verdict ? convertWhole(message, verdict) : convertSome(message);
}
