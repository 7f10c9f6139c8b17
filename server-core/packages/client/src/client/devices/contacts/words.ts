/** How the user's devices tell each other of his contacts: in the key backup, with own epoch keys, and with copies of messages. */
import { fieldsOf, listOf, nonEmpty, numberOr, textsOf } from '@tarvesk/wire';
import { type Contact, UNDATED, type Word } from './record.ts';

type Contacts = ReadonlyMap<string, Contact>;
type Said = readonly [root: string, at: number, ...former: string[]];
/** By user. */
export type OwnWords = Record<'compared' | 'accepted', Record<string, Said>>;
type Words = [userId: string, word: Word][];

/** Users to root, `since`, `knownSince` or else `by`, and when the user last said something of him: with `former`, what older words can't undo. */
export function backupOf(contacts: Contacts, peers: ReadonlySet<string>): Record<string, unknown[]> {
  const isKnown = (user: string, { root, by, since }: Contact): boolean =>
    root !== '' && (by !== 'shown' || since > 0 || peers.has(user));
  return Object.fromEntries(
    [...contacts].flatMap(([user, contact]) => {
      const { root, by, at, since, knownSince, former } = contact;
      const said = by === 'shown' ? knownSince : by;
      return isKnown(user, contact) ? [[user, [root, since, said, at, ...former]]] : [];
    }),
  );
}

function wordOf(user: string, [value, since, said, at, ...former]: unknown[]): Words {
  const root = nonEmpty(value);
  const by = said === 'accepted' || said === 'compared' ? said : 'shown';
  const known = { since: numberOr(since, 0), knownSince: numberOr(said, 0), former: textsOf(former) };
  return root ? [[user, { root, by, at: numberOr(at, 0), ...known }]] : [];
}

export const backupWords = (roots: unknown): Words =>
  Object.entries(fieldsOf(roots)).flatMap(([user, entry]) => wordOf(user, listOf(entry)));

/** Devices of earlier releases take all that stands in `compared` for a comparison. */
export function wordsOf(contacts: Contacts): OwnWords {
  const saidBy = (by: Contact['by']): [string, Said][] =>
    // Without a time they would ignore it.
    Array.from(contacts).flatMap(([user, { root, at, former, ...contact }]) =>
      contact.by === by ? [[user, [root, at || UNDATED, ...former]]] : [],
    );
  return {
    compared: Object.fromEntries(saidBy('compared')),
    accepted: Object.fromEntries(saidBy('accepted')),
  };
}

export const wordsIn = (said: { compared?: unknown; accepted?: unknown }): Words =>
  (['compared', 'accepted'] as const).flatMap((by) =>
    Object.entries(fieldsOf(said[by])).flatMap(([user, entry]) => {
      const [root, ...word] = listOf(entry);
      return wordOf(user, [root, 0, by, ...word]);
    }),
  );
