/** How the user's devices tell each other of his contacts: in the key backup, with own epoch keys, and with copies of messages. */
import { fieldsOf, listOf, nonEmpty, numberOr, textsOf } from '@tarvesk/wire';
import { type Contact, isSpokenFor, movedAt, UNDATED, type Word } from './record.ts';

type Contacts = ReadonlyMap<string, Contact>;
type Said = readonly [root: string, at: number, ...former: string[]];
/** By user. */
export type OwnWords = Record<'compared' | 'accepted', Record<string, Said>>;
type Words = [userId: string, word: Word][];

/**
 * Users to root, since when it stands in place of another, why it is believed or else since when it is known, and when the user
 * last said something of him: with `former`, what older words can't undo.
 */
export function backupOf(contacts: Contacts, peers: ReadonlySet<string>): Record<string, unknown[]> {
  const isKnown = (user: string, { root, by }: Contact): boolean =>
    root !== '' && (peers.has(user) || (by !== 'met' && by !== 'told'));
  return Object.fromEntries(
    [...contacts].flatMap(([user, contact]) => {
      const { root, by, at, since, former } = contact;
      const moved = movedAt(contact);
      const said = isSpokenFor(contact) ? by : since - moved;
      return isKnown(user, contact) ? [[user, [root, moved, said, at, ...former]]] : [];
    }),
  );
}

function wordOf(user: string, [value, moved, said, at, ...former]: unknown[]): Words {
  const root = nonEmpty(value);
  const since = numberOr(moved, 0);
  const by = said === 'accepted' || said === 'compared' ? said : since > 0 ? 'moved' : 'told';
  const times = { since: since || numberOr(said, 0), at: numberOr(at, 0) };
  return root ? [[user, { root, by, ...times, former: textsOf(former) }]] : [];
}

export const backupWords = (roots: unknown): Words =>
  Object.entries(fieldsOf(roots)).flatMap(([user, entry]) => wordOf(user, listOf(entry)));

/** Devices of earlier releases take all that stands in `compared` for a comparison. */
export function wordsOf(contacts: Contacts): OwnWords {
  const saidBy = (reason: Contact['by']): Record<string, Said> =>
    Object.fromEntries(
      // Without a time they would ignore it.
      Array.from(contacts).flatMap(([user, { root, by, at, former }]) =>
        by === reason ? [[user, [root, at || UNDATED, ...former]]] : [],
      ),
    );
  return { compared: saidBy('compared'), accepted: saidBy('accepted') };
}

export const wordsIn = (said: { compared?: unknown; accepted?: unknown }): Words =>
  (['compared', 'accepted'] as const).flatMap((by) =>
    Object.entries(fieldsOf(said[by])).flatMap(([user, entry]) => {
      const [root, ...word] = listOf(entry);
      return wordOf(user, [root, 0, by, ...word]);
    }),
  );
