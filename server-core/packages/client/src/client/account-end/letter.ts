/** The letter that an owner leaves to the heir, sealed so that no homeserver can read it. */
import { pgpDecrypt, pgpEncrypt } from '@tarvesk/crypto';
import { fieldsOf, nonEmpty, numberOr, parseJson, textOr } from '@tarvesk/wire';

/** What homeservers take. */
const MAX_SEALED = 409_600;
const MAX_LETTER = 200_000;

export interface LegacyLetter {
  from: string;
  at: number | null;
  letter: string;
  /** Opens the owner's drive backups. */
  driveKey: string | null;
}

/** Never half of a character that takes two code units. */
function cut(text: string, length: number): string {
  const last = text.charCodeAt(length - 1);
  const isHalf = length < text.length && last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, isHalf ? length - 1 : length);
}

/** Sealed, some scripts take three times the room of others: the size that counts is the one after sealing. */
export async function sealLetter(
  letter: string,
  { driveKey, ...head }: Omit<LegacyLetter, 'letter'>,
  heirKey: string,
): Promise<{ blob: string; kept: number }> {
  for (let kept = cut(letter, MAX_LETTER); ; ) {
    const content = { v: 1, ...head, letter: kept, ...(driveKey && { driveKey }) };
    const blob = await pgpEncrypt(heirKey, JSON.stringify(content));
    if (blob.length <= MAX_SEALED || kept === '') return { blob, kept: kept.length };
    kept = cut(kept, Math.floor((kept.length * MAX_SEALED * 0.98) / blob.length));
  }
}

export async function openLetter(blob: string, ownKey: string): Promise<LegacyLetter> {
  const { from, at, letter, driveKey } = fieldsOf(parseJson(await pgpDecrypt(ownKey, blob)));
  return {
    from: textOr(from, ''),
    at: numberOr(at, null),
    letter: textOr(letter, ''),
    driveKey: nonEmpty(driveKey),
  };
}
