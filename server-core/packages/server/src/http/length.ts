/**
 * How long the texts of a request may be: judged once, where its body is read, whatever a route does with them. What other
 * homeservers answer goes on to clients under any name, such as the number of a key: whoever keeps a part of it judges that.
 */
import { AppError } from '@tarvesk/basics';
import { type Fields, MAX_ID } from '@tarvesk/wire';

/** What stands under these names, also as an object, is weighed or cut by whoever stores it. */
const MAY_BE_LONG: ReadonlySet<string> = new Set(
  [
    // Sealed, by one of the user's apps or for its own devices.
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
 * Names, ids and all else are noted in many places, also where nobody looks for what they name. From a list those that are too
 * long are taken out: devices list what others have named, and one odd name would keep a whole chat from being erased.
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
