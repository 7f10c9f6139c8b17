/**
 * Whom a contact's keys belong to. The homeserver hands out all keys and may sit in a contact's place, so its word is only
 * the beginning. One root is believed, for the best reason that there is (`by`):
 *
 * - `met`: the homeserver has shown it, to this device alone
 * - `told`: another own device knew it
 * - `moved`: the homeserver has shown it in place of another
 * - `accepted`: the user has asked the contact
 * - `compared`: the user has compared their numbers
 *
 * `meet`: the homeserver shows a root. `hear`: the key backup or another own device says what is known there. `accept` and
 * `compare` are the user's word, `unverify` takes it back. Each makes a new record of the old one; what follows from the
 * change, `contacts/index` does in one place, and nobody else writes here. To which devices may be sent, `genuineDevices` says,
 * whether a sender is he `isSender`, and what the user must be told `Change`.
 *
 * A compared root stays until the user says otherwise, and his newest word counts, from whichever of his devices. Any other
 * root moves with what the homeserver shows. Until the user speaks the contact gets nothing older than `since`: whoever
 * restores his account keeps his root, so a new one may be somebody else's, and what is older than the first own device that
 * was shown him others have written, perhaps to somebody else.
 *
 * What came under another root counts while the user hasn't spoken: friends change their phones. After that it opens what was
 * stored before his word, and nothing newer (`mayStillCount`).
 */
import type { PublicBundle } from '../../types/keys.ts';
import type { DeviceManifest } from '../../types/state.ts';
import type { KnownDevices } from '../known.ts';

/** All of it was said under the root, and goes with it. */
export interface Learnt {
  devices?: KnownDevices;
  /** The signed list of devices. */
  list?: DeviceManifest;
  /** The account's keys, and when they were read. */
  account?: { readonly bundle: PublicBundle; readonly at: number };
  /** Identity keys of handshakes, to whether the root vouches for them. */
  readonly senders: Map<string, boolean>;
  /** The keys that the host has been told of. */
  readonly told: Set<string>;
}

export interface Contact {
  /** The root's fingerprint; empty while nobody has shown one. */
  readonly root: string;
  readonly by: 'met' | 'told' | 'moved' | 'accepted' | 'compared';
  /** He gets nothing older; 0: everything, as whenever the user has spoken for him. */
  readonly since: number;
  /** When the user said so himself, on any of his devices; 0: never, or an earlier release has not noted it. */
  readonly at: number;
  /** When the user first spoke for this root: keys of others open only what is older. */
  readonly settledAt: number;
  /** When somebody else was last known to have been in his place, by this device's own clock; 0: nobody was. */
  readonly cameAt: number;
  /** Roots that were shown instead of the compared one. */
  readonly refused: readonly string[];
  /** Roots that stood here before. */
  readonly former: readonly string[];
  /** Keys that the user signs with in rooms, to the root that has certified each; empty where that isn't known. */
  readonly authors: Map<string, string>;
  readonly learnt: Learnt;
}

/** Stands for the time of a word that devices of earlier releases have not noted. */
export const UNDATED = 1;
const ROOTS_MAX = 10;

/** With the roots that it has replaced: the older word of a device that slept alarms nobody then. */
export type Word = Pick<Contact, 'root' | 'by' | 'since' | 'at' | 'former'>;

/** What the user must be told. `moved`: another root is in use. `blocked`: one was refused, or an own device knows another one. */
export interface Change {
  readonly contact: Contact;
  readonly tell?: 'moved' | 'blocked';
}

const nothingLearnt = (): Learnt => ({ senders: new Map(), told: new Set() });

export const unknownContact = (): Contact => ({
  root: '',
  by: 'told',
  since: 0,
  at: 0,
  settledAt: 0,
  cameAt: 0,
  refused: [],
  former: [],
  authors: new Map(),
  learnt: nothingLearnt(),
});

/** The user has compared or accepted the keys: they are not the homeserver's word alone. */
export const isSpokenFor = ({ by }: Pick<Contact, 'by'>): boolean => by === 'accepted' || by === 'compared';

/** When the root took the place of another, as far as the user hasn't spoken since; 0: it didn't. */
export const movedAt = ({ by, since }: Contact): number => (by === 'moved' ? since : 0);

const withRoot = (roots: readonly string[], root: string): readonly string[] =>
  [...roots.filter((other) => other !== root), root].slice(-ROOTS_MAX);

function become(contact: Contact, root: string, news: Partial<Contact>): Contact {
  const next = { ...contact, ...news, root };
  if (root === contact.root || !contact.root) return next;
  return { ...next, former: withRoot(contact.former, contact.root), learnt: nothingLearnt() };
}

function settled(contact: Contact, root: string, by: Contact['by'], at: number, now: number): Contact {
  const isKnown = root === contact.root && isSpokenFor(contact);
  const settledAt = isKnown ? contact.settledAt : at > UNDATED ? at : now;
  return become(contact, root, { by, since: 0, at, settledAt, refused: [] });
}

function together({ former }: Contact, word: Word): readonly string[] {
  const all = former.reduce(withRoot, word.former);
  return all.every((root) => former.includes(root)) ? former : all;
}

const isOther = (contact: Contact, root: string): boolean => contact.root !== '' && contact.root !== root;

/** Whether somebody else was taken for the contact until now, here or on another own device that says so with the user's word. */
export const isReplaced = (before: Contact, after: Contact): boolean =>
  isOther(before, after.root) ||
  (before.root !== '' &&
    isSpokenFor(after) &&
    after.former.some((root) => root !== after.root && !before.former.includes(root)));

/** `began`: when the first own device did that is known here. */
export function meet(contact: Contact, root: string, now: number, began = now): Change {
  if (!contact.root) return { contact: become(contact, root, { by: 'met', since: began }) };
  if (root === contact.root) return { contact };
  if (contact.by !== 'compared')
    return { contact: become(contact, root, { by: 'moved', since: now }), tell: 'moved' };
  const isKnown = contact.refused.includes(root);
  const refused = withRoot(contact.refused, root);
  return { contact: isKnown ? contact : { ...contact, refused }, tell: 'blocked' };
}

/** Another own device was shown this root. */
function hearShown(contact: Contact, word: Word, now: number): Change {
  const { root, by, since, at } = word;
  if (isOther(contact, root)) {
    if (contact.by !== 'met') return { contact };
    const former = withRoot(contact.former, root);
    return { contact: { ...contact, by: 'moved', since: now, former }, tell: 'moved' };
  }
  const isEarlier = contact.by === 'told' && by === 'told' && since < contact.since;
  if (contact.root && contact.by !== 'met' && !isEarlier) return { contact };
  const first = contact.root && by !== 'moved' ? Math.min(since, contact.since) : since;
  return { contact: become(contact, root, { by, since: first, at, former: together(contact, word) }) };
}

export function hear(contact: Contact, word: Word, now: number): Change {
  if (!isSpokenFor(word)) return hearShown(contact, word, now);
  const { root, by } = word;
  const isSame = root === contact.root;
  const isFormer = !isSame && contact.former.includes(root);
  const isAhead = word.at > now;
  const known = { ...contact, former: together(contact, word) };
  if (isSame && (by === contact.by || contact.by === 'compared')) {
    const at = by === contact.by && !isAhead ? Math.max(word.at, contact.at) : contact.at;
    const isNews = at !== contact.at || known.former !== contact.former;
    return { contact: isNews ? { ...known, at } : contact };
  }
  // One clock that is ahead must not outweigh all later words, nor bring back what they have replaced.
  const at = isAhead && isFormer && contact.at > 0 ? 0 : Math.min(word.at, now);
  // What was only accepted had to give way to whatever was shown next, as it does on the device that says so.
  const outdatedAt = by === 'accepted' ? Math.max(contact.at, movedAt(contact)) : contact.at;
  if (isFormer && outdatedAt > 0 && at <= outdatedAt) return { contact };

  if (!isSpokenFor(contact)) {
    const heard = settled(known, root, by, Math.max(at, contact.at), now);
    return { contact: heard, ...(isOther(contact, root) && { tell: 'moved' }) };
  }
  const isLater = at > contact.at || (isSame && at === contact.at);
  if (isLater && (by === 'compared' || contact.by === 'accepted'))
    return { contact: settled(known, root, by, at, now) };
  const isDoubt = !isSame && (by === 'compared' || contact.by === 'compared');
  return { contact, ...(isDoubt && { tell: 'blocked' }) };
}

export const accept = (contact: Contact, root: string, now: number): Change => ({
  contact: settled(contact, root, contact.by === 'compared' ? 'compared' : 'accepted', now, now),
});

export function compare(contact: Contact, root: string, now: number): Change {
  // Of a refused one the user has been told.
  const isNews = isOther(contact, root) && !contact.refused.includes(root);
  return { contact: settled(contact, root, 'compared', now, now), ...(isNews && { tell: 'moved' }) };
}

export const unverify = (contact: Contact, now: number): Change => ({
  contact: contact.by === 'compared' ? { ...contact, by: 'accepted', at: now } : contact,
});

/** Until when somebody else had what the user got, as far as the user has settled that; 0: nobody had. */
export function replacedAt(contact: Contact): number {
  const { former, cameAt, settledAt } = contact;
  if (!isSpokenFor(contact)) return 0;
  // A new own device wasn't there when it happened.
  return former.length > 0 ? Math.max(cameAt, settledAt) : cameAt;
}

/** Whether a key that came under this root opens what the homeserver stored at that time. */
export const mayStillCount = (contact: Contact, root: string, storedAt: number): boolean =>
  root === contact.root || !isSpokenFor(contact) || storedAt < contact.settledAt;
