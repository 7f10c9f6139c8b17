/** The page's texts in its present language. */
import { inEnglish } from './causes.ts';
import { en, type Key } from './en.ts';
import { ru } from './ru.ts';

export type { Key } from './en.ts';

const TABLES: Readonly<Record<string, Readonly<Record<string, string>>>> = { en, ru };
let current = 'en';

const textOf = (key: string): string => TABLES[current]?.[key] ?? TABLES.en?.[key] ?? key;

function t(key: Key, vars: Readonly<Record<string, unknown>> = {}): string {
  // Fills all places in one pass, since a value may itself look like a placeholder.
  return textOf(key).replace(/\{(\w+)\}/g, (place, name) => (name in vars ? String(vars[name]) : place));
}

export const I18N = {
  t,
  /** Translates the reason of a failure, which the application gives in Russian. */
  cause: (text: string): string => (current === 'en' ? inEnglish(text) : text),
  lang: (): string => current,

  setLang(lang: string): void {
    current = Object.hasOwn(TABLES, lang) ? lang : 'en';
  },

  applyI18n(): void {
    for (const element of document.querySelectorAll<HTMLElement>('[data-i18n]'))
      element.textContent = textOf(element.dataset.i18n ?? '');
    for (const field of document.querySelectorAll<HTMLInputElement>('[data-i18n-ph]'))
      field.placeholder = textOf(field.dataset.i18nPh ?? '');
  },
};
