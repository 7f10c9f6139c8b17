/** The key with which this device signs what it writes into rooms, and the check of what others have signed. */
import { AppError, BoundedMap, errorMessage, joined } from '@tarvesk/basics';
import { pgpSign, pgpVerify } from '@tarvesk/crypto';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Public } from '@tarvesk/crypto/primitives';
import { asText, isFields, nonEmpty } from '@tarvesk/wire';
import { keepNewest } from '../../../util/newest.ts';
import { RequestError } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { AuthorKey } from '../../types/state.ts';
import { type RoomKey, type SealedObject, sealObject } from '../keys/sealed-object.ts';
import { authorOf, certifiedText, isSignedBy, signObject } from './signed-object.ts';

/** A certificate that did not hold is looked at again after this time. */
export const AK_RETRY_MS = 60_000;
/** The names hold texts from strangers. */
const MAX_CHECKED = 10_000;
/** Each costs a hundred bytes in every saved state. */
const MAX_SAVED = 2000;

/** The author's homeserver was not reached: not a word against the author. */
export const NO_PASSPORT = 'паспорт автора не получен';

export const NO_SIGNATURE = 'нет ключа автора/подписи в сообщении';

export interface AuthorKeys {
  /** "user|author key" to whether the user's account has certified the key. */
  certified: BoundedMap<string, boolean>;
  /**
   * The user has accepted this root of the author, or null: another one than was known. What others have certified since his
   * root changed counts no more; what is older stays readable.
   */
  settleAuthor(userId: string, root: string | null): void;
  /** Signs the object in the user's name and seals it. */
  sealSigned(roomId: string, key: RoomKey, inner: object): Promise<SealedObject>;
  /**
   * Null when `sender`, whom the room's homeserver names, wrote the object; else why it counts as forged. `epoch`: the one
   * under which it was signed, `sigEp` for moved posts.
   */
  whyForged(roomId: string, epoch: number, object: unknown, sender: string): Promise<string | null>;
}

export function authorKeys(c: Client): AuthorKeys {
  /** At the first signing. */
  const make = joined(async (): Promise<AuthorKey> => {
    if (!c.identity) throw new AppError('Нет ключей аккаунта', { code: 'keys-missing' });
    const pair = ed25519Pair();
    const pub = bytesToHex(pair.publicKey);
    const cert = await pgpSign(c.identity.pgp.privateKey, certifiedText(c.userId, pub));
    c._ak = { priv: bytesToHex(pair.privateKey), pub, cert };
    return c._ak;
  });

  async function passportOf(userId: string): Promise<string | null> {
    if (userId === c.userId) return c.identity?.pgp.publicKey ?? null;
    try {
      return nonEmpty((await c.fetchBundle(userId)).pgpPublicKey);
    } catch (error) {
      const root = error instanceof RequestError && nonEmpty(error.pgpPublicKey);
      if (root && c.devices.isPinned(userId, root, null)) return root;
      throw error;
    }
  }

  function remember(name: string, isGood: boolean): void {
    c.rooms.certified.set(name, isGood, isGood ? undefined : AK_RETRY_MS);
    if (!isGood) return;
    c._certified.add(name);
    const [userId = ''] = name.split('|');
    // By a root that the user has not accepted yet.
    if (c.newRoots.has(userId)) c._certified.add(`${name}|${c.pins[userId]}`);
    keepNewest(c._certified, MAX_SAVED);
    c.delivery.track({});
  }

  /** Null when the user's account has certified the key, else why it counts as none. */
  async function whyUncertified(sender: string, { pub, cert }: { pub: string; cert: string }) {
    const refusal = `сертификат ключа автора не подписан паспортом ${sender}`;
    if (!/^[0-9a-f]{64}$/i.test(pub)) return refusal;
    const name = `${sender}|${pub}`;
    const known = c.rooms.certified.get(name);
    if (known || c._certified.has(name)) return null;
    if (known === false) {
      return 'сертификат ключа автора не сходится (повтор проверки через минуту)';
    }

    const isCertified = (passport: string): Promise<boolean> =>
      pgpVerify(passport, certifiedText(sender, pub), cert).catch(() => false);
    let passport: string | null;
    try {
      passport = await passportOf(sender);
    } catch (error) {
      return `${NO_PASSPORT}: ${errorMessage(error)}`;
    }
    if (!passport) return NO_PASSPORT;
    let isGood = await isCertified(passport);
    if (!isGood && sender !== c.userId) {
      const again = await passportOf(sender).catch(() => null);
      isGood = again !== null && again !== passport && (await isCertified(again));
    }
    remember(name, isGood);
    return isGood ? null : refusal;
  }

  return {
    certified: new BoundedMap({ max: MAX_CHECKED }),

    settleAuthor(userId, root) {
      for (const mark of [...c._certified]) {
        const [author, pub, by] = mark.split('|');
        if (author !== userId || !by) continue;
        c._certified.delete(mark);
        if (by !== root) c._certified.delete(`${author}|${pub}`);
      }
      for (const name of [...c.rooms.certified.keys()])
        if (name.startsWith(`${userId}|`)) c.rooms.certified.delete(name);
    },

    async sealSigned(roomId, key, inner) {
      const own = c._ak ?? (await make());
      const pub = own.pub ?? bytesToHex(ed25519Public(hexToBytes(own.priv)));
      return sealObject(signObject(roomId, key.epoch, inner, { ...own, pub, from: c.userId }), key);
    },

    async whyForged(roomId, epoch, object, sender) {
      const author = isFields(object) && object.s ? authorOf(object) : null;
      if (!isFields(object) || !author) return NO_SIGNATURE;
      if (object.from !== sender) return `автор внутри (${asText(object.from)}) ≠ отправитель (${sender})`;
      const why = await whyUncertified(sender, author);
      if (why) return why;
      return isSignedBy(author.pub, roomId, epoch, object)
        ? null
        : `подпись сообщения не сходится (эпоха ${epoch})`;
    },
  };
}
