/*
 * Checks recovery phrases, in which each word stands for one byte. A phrase has 16 words of data
 * and a 17th that is a checksum over them. The fixed phrase and its seed tie the word list, the
 * byte order and the seed derivation to values from another program, because a change in any of
 * them would make phrases that users wrote down useless.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  bytesToHex,
  generateMnemonic,
  isValidMnemonic,
  mnemonicSeedHex,
  mnemonicToBytes,
  normalizeMnemonic,
  WORDS,
} from '../src/index.ts';

/** The phrase of the bytes 00, 10, 20 … f0, with its seed, computed with another program. */
const PHRASE = 'ba da fa ga ka la ma na pa ra sa ta va za bra tra gor';
const SEED = '3c41c41d5aa0152827b67e885b2b15886428bc036b8b934233c8e08b21524287';

test('words and phrases stand for the same bytes everywhere', () => {
  // The index is the byte itself, so a reordered word list would fail here.
  assert.deepEqual(
    [0, 1, 4, 16, 224, 255].map((index) => WORDS[index]),
    ['ba', 'ban', 'be', 'da', 'bra', 'tros'],
  );
  assert.equal(bytesToHex(mnemonicToBytes(PHRASE)), '00102030405060708090a0b0c0d0e0f0');
  assert.equal(mnemonicSeedHex(PHRASE), SEED);
});

test('a new phrase has 17 words and is valid', () => {
  const phrase = generateMnemonic();
  assert.equal(phrase.split(' ').length, 17);
  assert.equal(mnemonicToBytes(phrase).length, 16);
  assert.equal(normalizeMnemonic(phrase), phrase);
});

test('a phrase may be typed with capitals, digits, commas and line breaks', () => {
  // Gives '1. BA,' and then lines such as '2) DA,'. Everything but the words has to be dropped
  // before the lookup.
  const typed = `  1. ${PHRASE.toUpperCase().replaceAll(' ', ',\n2) ')}  `;
  assert.equal(isValidMnemonic(typed), true);
  assert.equal(mnemonicSeedHex(typed), SEED);
  assert.equal(normalizeMnemonic(null), '');
});

// Unknown words are named in lower case, and only the first of them. Swapped words are all known,
// so only the checksum can tell.
for (const [name, phrase, message] of [
  ['one word', 'ba', 'Слишком короткая фраза'],
  ['nothing', undefined, 'Слишком короткая фраза'],
  ['the first unknown word', 'ba Xyz da abc', 'Неизвестное слово в фразе: xyz'],
  [
    'two words swapped',
    PHRASE.replace('ba da', 'da ba'),
    'Ошибка в фразе восстановления (контрольная сумма) — проверьте слова',
  ],
] as const) {
  test(`a wrong phrase is explained: ${name}`, () => {
    assert.throws(() => mnemonicToBytes(phrase), { message });
    assert.equal(isValidMnemonic(phrase), false);
  });
}
