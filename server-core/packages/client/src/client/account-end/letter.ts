/** The letter that an owner leaves to the heir, sealed so that no homeserver can read it. */
import {
  canonicalDoc,
  fingerprintOf,
  type PgpKeyPair,
  pgpDecrypt,
  pgpEncrypt,
  pgpSign,
  pgpVerify,
} from '@tarvesk/crypto';
import { utf8 } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, nonEmpty, numberOr, parseJson, textOr } from '@tarvesk/wire';
import { boundTo, misplaced } from '../inbound/binding.ts';

/** The most characters of a sealed letter that homeservers take. */
const MAX_SEALED = 409_600;
const MAX_LETTER = 200_000;

export interface LegacyLetter {
  from: string;
  at: number | null;
  letter: string;
  /** The key that opens the owner's drive backups. */
  driveKey: string | null;
}

/** Shortens a text, but never cuts a character that takes two code units in half. */
function cut(text: string, length: number): string {
  const last = text.charCodeAt(length - 1);
  const isHalf = length < text.length && last >= 0xd800 && last <= 0xdbff;
  return text.slice(0, isHalf ? length - 1 : length);
}

interface Heir {
  readonly userId: string;
  readonly key: string;
}

/**
 * Seals a letter, and shortens it until homeservers take it. Once sealed, some alphabets need three times as much room
 * as others.
 */
export async function sealLetter(
  letter: string,
  { driveKey, ...head }: Omit<LegacyLetter, 'letter'>,
  owner: PgpKeyPair,
  heir: Heir,
): Promise<{ blob: string; kept: number }> {
  for (let kept = cut(letter, MAX_LETTER); ; ) {
    const said = { v: 1, ...head, letter: kept, ...(driveKey && { driveKey }), root: owner.publicKey };
    const content = boundTo(said, { to: heir.userId });
    // The owner signs the letter, since anybody could seal one for the heir.
    const sig = await pgpSign(owner.privateKey, utf8(canonicalDoc(content)));
    const blob = await pgpEncrypt(heir.key, JSON.stringify({ ...content, sig }));
    if (blob.length <= MAX_SEALED || kept === '') return { blob, kept: kept.length };
    kept = cut(kept, Math.floor((kept.length * MAX_SEALED * 0.98) / blob.length));
  }
}

async function isSignedBy(root: string, letter: Fields): Promise<boolean> {
  const key = textOr(letter.root, '');
  if (!root || fingerprintOf(key) !== root) return false;
  return pgpVerify(key, utf8(canonicalDoc(letter)), textOr(letter.sig, '')).catch(() => false);
}

/** Opens a sealed letter. `root` is the fingerprint of the owner's key, as the heir's device knows it. */
export async function openLetter(
  blob: string,
  heir: Heir,
  owner: string,
  root: string,
): Promise<LegacyLetter & { isSigned: boolean }> {
  const opened = fieldsOf(parseJson(await pgpDecrypt(heir.key, blob)));
  const { from, at, letter, driveKey } = opened;
  const isHere = from === owner && !misplaced(opened, { to: heir.userId });
  return {
    from: textOr(from, ''),
    at: numberOr(at, null),
    letter: textOr(letter, ''),
    driveKey: nonEmpty(driveKey),
    isSigned: isHere && (await isSignedBy(root, opened)),
  };
}
