/** Moves text between the Russian and the English keyboard layout, and tells how well it reads in a language. */
import { EN_TO_RU, LANGUAGES, type Lang, type Language, RU_TO_EN } from './tables.ts';

const LETTER_KEY = /[a-z,.;'[\]`]/i;

/**
 * On the Russian layout, the keys of "." and "," type letters. At the end of a word they still count as punctuation.
 */
function isPunctuation(char: string, next: string | undefined): boolean {
  if (char === '.' || char === ',') return !LETTER_KEY.test(next ?? '');
  return char === '?' && (next === undefined || next === ' ' || next === '\n');
}

export const toRu = (text: string): string =>
  [...text]
    .map((char, i, chars) => (isPunctuation(char, chars[i + 1]) ? char : (EN_TO_RU.get(char) ?? char)))
    .join('');

export const toEn = (text: string): string => Array.from(text, (char) => RU_TO_EN.get(char) ?? char).join('');

export const convert = (text: string, to: Lang): string => (to === 'ru' ? toRu(text) : toEn(text));

interface Tally {
  letters: number;
  vowels: number;
  foreign: number;
  pairs: number;
  frequent: number;
  impossible: number;
  /** Points against the text: one for each consonant after three, half a one for a single letter that is no word. */
  clumsy: number;
}

function tallyWord(word: string, language: Language, tally: Tally): void {
  let consonants = 0;
  let before = '';
  for (const char of word) {
    const letter = language.letter.test(char) ? char : '';
    if (!letter) tally.foreign++;
    else {
      const vowel = language.vowels.has(letter);
      tally.letters++;
      if (vowel) tally.vowels++;
      consonants = vowel ? 0 : consonants + 1;
      if (consonants >= 4) tally.clumsy++;
      if (before) tallyPair(before + letter, language, tally);
    }
    before = letter;
  }
  if (word.length === 1 && !language.oneLetterWords.has(word)) tally.clumsy += 0.5;
}

function tallyPair(pair: string, language: Language, tally: Tally): void {
  tally.pairs++;
  if (language.frequentPairs.has(pair)) tally.frequent++;
  const consonants = [...pair].every((letter) => !language.vowels.has(letter));
  if (consonants && language.consonantPairs && !language.consonantPairs.has(pair)) tally.impossible++;
}

function vowelFit(share: number): number {
  return share >= 0.2 && share <= 0.65 ? 1 : Math.max(0, 1 - 3 * Math.abs(share - 0.42));
}

/** How well the text reads in the language, from 0 to 1. */
export function score(text: string, lang: Lang): number {
  const language = LANGUAGES[lang === 'ru' ? 'ru' : 'en'];
  const words = text.toLowerCase().match(/[a-zа-яё]+/g) ?? [];
  const tally: Tally = { letters: 0, vowels: 0, foreign: 0, pairs: 0, frequent: 0, impossible: 0, clumsy: 0 };
  for (const word of words) tallyWord(word, language, tally);

  const { letters, vowels, foreign, pairs } = tally;
  if (letters === 0 || foreign / (letters + foreign) > 0.2) return 0;
  const withoutPairs = letters >= 2 ? 0.3 : 0.5;
  const familiar = pairs > 0 ? tally.frequent / pairs : withoutPairs;
  const penalty = Math.min(1, tally.clumsy / Math.max(1, words.length));
  const impossible = pairs > 0 ? tally.impossible / pairs : 0;
  const sum = 0.65 * familiar + 0.35 * vowelFit(vowels / letters) - 0.5 * penalty - 0.6 * impossible;
  return Math.max(0, letters >= 3 && vowels === 0 ? sum / 2 : sum);
}
