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
/** Before that, nobody noted when a contact was compared, nor which root had certified a key. */
const ROOTS_NAMED_AT = Date.UTC(2027, 0, 1);

/** The author's homeserver was not reached: not a word against the author. */
export const NO_PASSPORT = 'паспорт автора не получен';

export const NO_SIGNATURE = 'нет ключа автора/подписи в сообщении';

export interface AuthorKeys {
  /** "user|author key" to whether the user's account has certified the key. */
  certified: BoundedMap<string, boolean>;
  /**
   * The user has accepted the author's pinned root. What others have certified since his root changed counts no more; what
   * is older stays readable. Once he has compared it, nobody else's certificates count for what is new.
   */
  settleAuthor(userId: string): void;
  /** Signs the object in the user's name and seals it. */
  sealSigned(roomId: string, key: RoomKey, inner: object): Promise<SealedObject>;
  /**
   * Null when `sender`, whom the room's homeserver names, wrote the object; else why it counts as forged. `epoch`: the one
   * under which it was signed, `sigEp` for moved posts. `at`: when it was written; absent: now.
   */
  whyForged(
    roomId: string,
    epoch: number,
    object: unknown,
    sender: string,
    at?: number,
  ): Promise<string | null>;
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
    if (userId in c.verified) c.comparedAuthors.add(`${name}|${c.verified[userId]}`);
    for (const saved of [c._certified, c.comparedAuthors]) keepNewest(saved, MAX_SAVED);
    c.delivery.track({});
  }

  function isCertifiedFor(userId: string, name: string, at: number): boolean {
    const root = c.verified[userId];
    if (!root) return c._certified.has(name);
    const isOld = at < (c.comparedAt.get(userId) ?? ROOTS_NAMED_AT);
    return c.comparedAuthors.has(`${name}|${root}`) || (isOld && c._certified.has(name));
  }

  /** Null when the user's account has certified the key, else why it counts as none. */
  async function whyUncertified(sender: string, { pub, cert }: { pub: string; cert: string }, at: number) {
    const refusal = `сертификат ключа автора не подписан паспортом ${sender}`;
    if (!/^[0-9a-f]{64}$/i.test(pub)) return refusal;
    const name = `${sender}|${pub}`;
    const known = c.rooms.certified.get(name);
    if (known || isCertifiedFor(sender, name, at)) return null;
    if (known === false) {
      return 'сертификат ключа автора не сходится (повтор проверки через минуту)';
    }

    const isCertified = async (passport: string): Promise<boolean> =>
      (await pgpVerify(passport, certifiedText(sender, pub), cert).catch(() => false)) &&
      c.devices.isRootOf(sender, passport);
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

    settleAuthor(userId) {
      const root = c.pins[userId];
      if (c.verified[userId] !== root) c.comparedAt.set(userId, Date.now());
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

    async whyForged(roomId, epoch, object, sender, at = Date.now()) {
      const author = isFields(object) && object.s ? authorOf(object) : null;
      if (!isFields(object) || !author) return NO_SIGNATURE;
      if (object.from !== sender) return `автор внутри (${asText(object.from)}) ≠ отправитель (${sender})`;
      const why = await whyUncertified(sender, author, at);
      if (why) return why;
      return isSignedBy(author.pub, roomId, epoch, object)
        ? null
        : `подпись сообщения не сходится (эпоха ${epoch})`;
    },
  };
}
