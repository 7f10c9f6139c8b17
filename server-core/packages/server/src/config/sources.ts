/** Where settings come from, and the rules by which the environment, the file and a default follow each other. */
import { readFileSync } from 'node:fs';
import { errorMessage } from '@tarvesk/basics';
import { isFields, parseJson } from '@tarvesk/wire';

export type Env = Readonly<Record<string, string | undefined>>;
export type Settings = Readonly<Record<string, unknown>>;

export interface Sources {
  env: Env;
  file: Settings;
}

interface SettingsFile {
  settings: Settings;
  path: string;
  /** Why an existing file counts as empty. */
  problem: string | null;
}

export function readSettingsFile(env: Env): SettingsFile {
  const path = env.TARVESK_CONFIG ?? '';
  if (!path) return { settings: {}, path, problem: null };
  try {
    const parsed: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (isFields(parsed)) return { settings: parsed, path, problem: null };
    return { settings: {}, path, problem: 'это не JSON-объект' };
  } catch (error) {
    const missing = error instanceof Error && 'code' in error && error.code === 'ENOENT';
    return { settings: {}, path, problem: missing ? null : errorMessage(error) };
  }
}

/** Reads one key. Whoever uses a setting checks its range. */
export type Rule<T> = (sources: Sources, key: string) => T;

/** An empty text in the environment, and an empty or zero value in the file, leave the choice to the next source. */
export const filled = ({ env, file }: Sources, variable: string, key: string): unknown =>
  env[variable] || file[key] || undefined;

/** Any value that is set counts, also an empty text or zero. */
const given = ({ env, file }: Sources, variable: string, key: string): unknown =>
  env[variable] ?? file[key] ?? undefined;

/** People write a code or a key of digits without quotes. */
export const text =
  (variable: string, fallback = ''): Rule<string> =>
  (sources, key) =>
    String(filled(sources, variable, key) ?? fallback);

export const optionalText =
  (variable: string): Rule<string | undefined> =>
  (sources, key) =>
    text(variable)(sources, key) || undefined;

/** A text that may be emptied on purpose. */
export const clearableText =
  (variable: string, fallback: string): Rule<string> =>
  (sources, key) =>
    String(given(sources, variable, key) ?? fallback);

/** What is no number leaves the default in force; the start names it. */
function finite(value: unknown, fallback: number): number {
  const found = Number(value ?? fallback);
  return Number.isNaN(found) ? fallback : found;
}

export const number =
  (variable: string, fallback: number): Rule<number> =>
  (sources, key) =>
    finite(filled(sources, variable, key), fallback);

/** Where zero means nothing, it leaves the default in force too. */
export const positive =
  (variable: string, fallback: number): Rule<number> =>
  (sources, key) =>
    number(variable, fallback)(sources, key) || fallback;

export const numberOrZero =
  (variable: string, fallback: number): Rule<number> =>
  (sources, key) =>
    finite(given(sources, variable, key), fallback);

export const flag =
  (variable: string, fallback: boolean): Rule<boolean> =>
  ({ env, file }, key) =>
    asBool(env[variable], (file[key] ?? fallback) as boolean);

export const ports =
  (variable: string, fallback: readonly number[]): Rule<number[]> =>
  ({ env, file }, key) => {
    const fromEnv = portsIn(env[variable]);
    return fromEnv.length > 0 ? fromEnv : portsIn(file[key] ?? fallback);
  };

/** Where no port at all is a choice too. */
export const isNone = (written: unknown): boolean => blankList(written).join() === '0';
export const portsOrNone =
  (variable: string, fallback: readonly number[]): Rule<number[]> =>
  (sources, key) =>
    isNone(filled(sources, variable, key)) ? [] : ports(variable, fallback)(sources, key);

/** A list that consumers read as one text with commas. */
export const joinedText =
  (variable: string): Rule<string> =>
  (sources, key) => {
    const value = filled(sources, variable, key) ?? '';
    return Array.isArray(value) ? value.join(',') : String(value);
  };

/** `accept` turns the parsed value into the setting; it gets nothing when the variable's text is not JSON. */
export const json =
  <T>(variable: string, accept: (value: unknown) => T): Rule<T> =>
  ({ env, file }, key) => {
    const source = env[variable];
    return accept(source ? parseJson(source) : file[key]);
  };

export const BOOLEANS: ReadonlyMap<string, boolean> = new Map([
  ...['1', 'true', 'yes', 'on', 'да'].map((word) => [word, true] as const),
  ...['0', 'false', 'no', 'off', 'нет'].map((word) => [word, false] as const),
]);

function asBool(value: string | undefined, fallback: boolean): boolean {
  return BOOLEANS.get((value ?? '').toLowerCase()) ?? fallback;
}

export const isPort = (port: number): boolean => Number.isInteger(port) && port >= 1 && port <= 65535;

/** Written as numbers or as texts, one alone or many. */
const portsIn = (value: unknown): number[] => blankList(value).map(Number).filter(isPort);

const splitAtBlanks = (value: string): string[] => value.split(/[\s,]+/);

/** The items of a list, or the pieces of a text between commas, trimmed and without empty ones. */
export const commaList = (value: unknown): string[] => cleanItems(value, (whole) => whole.split(','));

/** The same with blanks as separators too. Items of a list keep their inner blanks. */
export const blankList = (value: unknown): string[] => cleanItems(value, splitAtBlanks);

function cleanItems(value: unknown, split: (whole: string) => string[]): string[] {
  const items: unknown[] = Array.isArray(value) ? value : split(String(value ?? ''));
  return items.map((item) => String(item).trim()).filter(Boolean);
}

/** For what is set by the environment alone: a number that is never under its floor. */
export const numberFromEnv = (name: string, otherwise: number, floor: number): number =>
  Math.max(floor, Number(process.env[name]) || otherwise);
