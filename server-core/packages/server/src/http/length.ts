/**
 * Refuses texts that are too long in the body of any request. Answers of other homeservers aren't checked here, but by
 * the code that stores parts of them.
 */
import { AppError } from '@tarvesk/basics';
import { type Fields, MAX_ID } from '@tarvesk/wire';

/**
 * Fields that may be long, together with all fields inside them. The code that stores them checks their size or cuts
 * them.
 */
const MAY_BE_LONG: ReadonlySet<string> = new Set(
  [
    // Texts that the user's apps have sealed.
    'payload share selfsync selfBlob ct ciphertext data blob wrapped settings pointer',
    // Keys, signatures and passwords.
    'bundle publicBundle keyBackup seedBackup sig rkSig assertion password newPassword oldPassword',
    // What people write, and their pictures.
    'name displayName description bio note logo picture',
    // Addresses, and lists that administrators write as one text.
    'endpoint url redirect_uri redirect_uris personalChannel domains nodes peers',
  ].flatMap((names) => names.split(' ')),
);

const isTooLong = (value: unknown, name: string): boolean =>
  typeof value === 'string' && value.length > MAX_ID && !MAY_BE_LONG.has(name);

/**
 * Throws if a name, an id or another short text is too long. In a list the text becomes null instead: a device that
 * erases a chat lists ids that other people have chosen, and one long id must not keep the whole chat.
 */
export function assertShortTexts(value: unknown, name = ''): void {
  if (isTooLong(value, name))
    throw new AppError(`Слишком длинное поле ${name.slice(0, MAX_ID)}`, { status: 400 });
  if (typeof value !== 'object' || value === null) return;
  if (Array.isArray(value)) {
    for (let at = 0; at < value.length; at++)
      if (isTooLong(value[at], name)) value[at] = null;
      else assertShortTexts(value[at], name);
  } else if (!MAY_BE_LONG.has(name))
    for (const key in value) {
      assertShortTexts(key, name);
      assertShortTexts((value as Fields)[key], key);
    }
}
