/** The recovery phrase: one word a byte, then a checksum word. */
import { bytesToHex, randomBytes, utf8 } from './bytes.ts';
import { sha256 } from './primitives.ts';

const ONSETS = ['b', 'd', 'f', 'g', 'k', 'l', 'm', 'n', 'p', 'r', 's', 't', 'v', 'z', 'br', 'tr'];
const VOWELS = ['a', 'e', 'i', 'o'];
const CODAS = ['', 'n', 'r', 's'];

/** The words, each at the place of its byte value. */
export const WORDS: readonly string[] = ONSETS.flatMap((onset) =>
  VOWELS.flatMap((vowel) => CODAS.map((coda) => onset + vowel + coda)),
);

const VALUES = new Map(WORDS.map((word, value) => [word, value]));

const checksum = (data: Uint8Array): number | undefined => sha256(data)[0];

export function generateMnemonic(nBytes = 16): string {
  const data = randomBytes(nBytes);
  return [...data, ...sha256(data).subarray(0, 1)].map((value) => WORDS[value]).join(' ');
}

export const normalizeMnemonic = (text?: string | null): string =>
  (text ?? '')
    .toLowerCase()
    .replace(/[^a-z]+/g, ' ')
    .trim();

export function mnemonicToBytes(text?: string | null): Uint8Array {
  const words = normalizeMnemonic(text).split(' ').filter(Boolean);
  if (words.length < 2) throw new Error('Слишком короткая фраза');
  const values = words.map((word) => {
    const value = VALUES.get(word);
    if (value === undefined) throw new Error(`Неизвестное слово в фразе: ${word}`);
    return value;
  });
  const data = Uint8Array.from(values.slice(0, -1));
  if (checksum(data) !== values.at(-1)) {
    throw new Error('Ошибка в фразе восстановления (контрольная сумма) — проверьте слова');
  }
  return data;
}

export function isValidMnemonic(text?: string | null): boolean {
  try {
    mnemonicToBytes(text);
    return true;
  } catch {
    return false;
  }
}

export const mnemonicSeedHex = (text: string): string =>
  bytesToHex(sha256(utf8(`tarvesk-seed|${normalizeMnemonic(text)}`)));
