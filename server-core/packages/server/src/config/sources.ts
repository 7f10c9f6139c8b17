/** Reads settings: the environment comes before the file, and the file before the default. */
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
  /** Why the settings file counts as empty although it exists. */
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

/** Reads one setting. Its range is checked where it is used. */
export type Rule<T> = (sources: Sources, key: string) => T;

/**
 * The value of a setting, from the environment or else from the file. An empty text counts as not set, and so does a 0
 * in the file.
 */
export const filled = ({ env, file }: Sources, variable: string, key: string): unknown =>
  env[variable] || file[key] || undefined;

/** The value of a setting for which an empty text or 0 counts as set. */
const given = ({ env, file }: Sources, variable: string, key: string): unknown =>
  env[variable] ?? file[key] ?? undefined;

/** A text. Numbers become texts: people write a code of digits without quotes. */
export const text =
  (variable: string, fallback = ''): Rule<string> =>
  (sources, key) =>
    String(filled(sources, variable, key) ?? fallback);

export const optionalText =
  (variable: string): Rule<string | undefined> =>
  (sources, key) =>
    text(variable)(sources, key) || undefined;

/** A text that the operator may empty on purpose. */
export const clearableText =
  (variable: string, fallback: string): Rule<string> =>
  (sources, key) =>
    String(given(sources, variable, key) ?? fallback);

/** A number, or the default for anything else. */
function finite(value: unknown, fallback: number): number {
  const found = Number(value ?? fallback);
  return Number.isNaN(found) ? fallback : found;
}

export const number =
  (variable: string, fallback: number): Rule<number> =>
  (sources, key) =>
    finite(filled(sources, variable, key), fallback);

/** Reads a number. If the operator has written 0, the default counts. */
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

/** Whether the operator has written 0 in place of a list of ports. That means no ports at all. */
const isNone = (written: unknown): boolean => blankList(written).join() === '0';
export const portsOrNone =
  (variable: string, fallback: readonly number[]): Rule<number[]> =>
  (sources, key) =>
    isNone(filled(sources, variable, key)) ? [] : ports(variable, fallback)(sources, key);

/** Reads a list that the program uses as one text with commas. */
export const joinedText =
  (variable: string): Rule<string> =>
  (sources, key) => {
    const value = filled(sources, variable, key) ?? '';
    return Array.isArray(value) ? value.join(',') : String(value);
  };

/**
 * A setting that is written as JSON. `accept` turns the parsed value into the setting. It gets undefined when the
 * text is not JSON.
 */
export const json =
  <T>(variable: string, accept: (value: unknown) => T): Rule<T> =>
  ({ env, file }, key) => {
    const source = env[variable];
    return accept(source ? parseJson(source) : file[key]);
  };

const BOOLEANS: ReadonlyMap<string, boolean> = new Map([
  ...['1', 'true', 'yes', 'on', 'да'].map((word) => [word, true] as const),
  ...['0', 'false', 'no', 'off', 'нет'].map((word) => [word, false] as const),
]);

function asBool(value: string | undefined, fallback: boolean): boolean {
  return BOOLEANS.get((value ?? '').toLowerCase()) ?? fallback;
}

const isPort = (port: number): boolean => Number.isInteger(port) && port >= 1 && port <= 65535;

/** Ports that are written as numbers or as texts, one alone or many. */
const portsIn = (value: unknown): number[] => blankList(value).map(Number).filter(isPort);

const splitAtBlanks = (value: string): string[] => value.split(/[\s,]+/);

/** The items of a list, or the parts of a text between commas. Blanks around them go, and empty ones too. */
export const commaList = (value: unknown): string[] => cleanItems(value, (whole) => whole.split(','));

/** Like `commaList`, but blanks separate the parts of a text too. The items of a list keep the blanks inside. */
export const blankList = (value: unknown): string[] => cleanItems(value, splitAtBlanks);

function cleanItems(value: unknown, split: (whole: string) => string[]): string[] {
  const items: unknown[] = Array.isArray(value) ? value : split(String(value ?? ''));
  return items.map((item) => String(item).trim()).filter(Boolean);
}

/** A number that can be set by the environment only. It is never below `floor`. */
export const numberFromEnv = (name: string, otherwise: number, floor: number): number =>
  Math.max(floor, Number(process.env[name]) || otherwise);
