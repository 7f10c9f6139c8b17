/**
 * Whom a contact's keys belong to. The homeserver hands out all keys and may sit in a contact's place, so its word is only
 * the beginning: a root is `shown` by it, `accepted` once the user has asked the contact, or `compared` by their numbers.
 *
 * `meet`: the homeserver shows a root. `hear`: the key backup or another own device says what is known there. `accept` and
 * `compare` are the user's word, `unverify` takes it back. Each makes a new record of the old one; what follows from the
 * change, `contacts/index` does in one place. Nobody else writes here.
 *
 * A compared root stays until the user says otherwise. Any other one moves with what the homeserver shows, and then the
 * contact gets nothing older (`since`): whoever restores his account keeps his root, so this may be somebody else. Nor does
 * anybody get what is older than the first own device that was shown him (`knownSince`): others have written that, perhaps to
 * somebody else. The newest word of the user counts, from whichever of his devices.
 *
 * What came under another root counts while the present one is only shown: friends change their phones. After that it opens
 * what was stored before the user's word, and nothing newer (`mayStillCount`).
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
  readonly by: 'shown' | 'accepted' | 'compared';
  /** When the user said so himself, on any of his devices; 0: never, or an earlier release has not noted it. */
  readonly at: number;
  /** When the user first spoke for this root: keys of others open only what is older. */
  readonly settledAt: number;
  /** When the root took the place of another, by this device's own clock; 0: it is the first. */
  readonly cameAt: number;
  /** When a root that the user hasn't spoken for took the place of another: he gets nothing that is older. 0: none did. */
  readonly since: number;
  /** When the first own device began that was shown the root, while the user hasn't spoken for it; 0: before that was noted. */
  readonly knownSince: number;
  /** Only the homeserver has shown him, and only to this device. */
  readonly isNewcomer: boolean;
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
export type Word = Pick<Contact, 'root' | 'by' | 'at' | 'since' | 'knownSince' | 'former'>;

/** `moved`: another root is in use. `blocked`: one was refused. `doubted`: an own device knows another one. */
export interface Change {
  readonly contact: Contact;
  readonly tell?: 'moved' | 'blocked' | 'doubted';
}

const nothingLearnt = (): Learnt => ({ senders: new Map(), told: new Set() });

export const unknownContact = (): Contact => ({
  root: '',
  by: 'shown',
  at: 0,
  settledAt: 0,
  cameAt: 0,
  since: 0,
  knownSince: 0,
  isNewcomer: false,
  refused: [],
  former: [],
  authors: new Map(),
  learnt: nothingLearnt(),
});

const withRoot = (roots: readonly string[], root: string): readonly string[] =>
  [...roots.filter((other) => other !== root), root].slice(-ROOTS_MAX);

function become(contact: Contact, root: string, news: Partial<Contact>): Contact {
  if (root === contact.root || !contact.root) return { ...contact, ...news, root };
  return {
    ...contact,
    ...news,
    root,
    former: withRoot(contact.former, contact.root),
    learnt: nothingLearnt(),
  };
}

function together({ former }: Contact, word: Word): readonly string[] {
  const all = former.reduce(withRoot, word.former);
  return all.every((root) => former.includes(root)) ? former : all;
}

/** Whether somebody else was taken for the contact until now, here or on another own device that says so with the user's word. */
export const isReplaced = (before: Contact, { root, by, former }: Contact): boolean =>
  before.root !== '' &&
  (root !== before.root ||
    (by !== 'shown' && former.some((other) => other !== root && !before.former.includes(other))));

const NO_DOUBT = { since: 0, knownSince: 0, isNewcomer: false };

function settled(contact: Contact, root: string, by: Contact['by'], at: number, now: number): Contact {
  const isKnown = root === contact.root && contact.by !== 'shown';
  const settledAt = isKnown ? contact.settledAt : at > UNDATED ? at : now;
  return become(contact, root, { by, at, settledAt, ...NO_DOUBT, refused: [] });
}

const isOther = (contact: Contact, root: string): boolean => contact.root !== '' && contact.root !== root;

export function meet(contact: Contact, root: string, now: number, knownSince = now): Change {
  if (!contact.root) return { contact: become(contact, root, { knownSince, isNewcomer: true }) };
  if (root === contact.root) return { contact };
  if (contact.by === 'compared') {
    const isKnown = contact.refused.includes(root);
    const refused = isKnown ? contact.refused : withRoot(contact.refused, root);
    return { contact: isKnown ? contact : { ...contact, refused }, tell: 'blocked' };
  }
  return { contact: become(contact, root, { ...NO_DOUBT, by: 'shown', since: now }), tell: 'moved' };
}

/** Another own device was shown this root. */
function hearShown(contact: Contact, word: Word, now: number): Change {
  const { root, since, at, former } = word;
  const isSame = root === contact.root;
  const knownSince = contact.root ? Math.min(contact.knownSince, word.knownSince) : word.knownSince;
  if (!contact.root || (isSame && contact.isNewcomer))
    return { contact: become(contact, root, { since, knownSince, at, former, isNewcomer: false }) };
  if (isSame) return { contact: knownSince < contact.knownSince ? { ...contact, knownSince } : contact };
  if (!contact.isNewcomer) return { contact };
  const changed = { ...NO_DOUBT, since: now, former: withRoot(contact.former, root) };
  return { contact: { ...contact, ...changed }, tell: 'moved' };
}

export function hear(contact: Contact, word: Word, now: number): Change {
  if (word.by === 'shown') return hearShown(contact, word, now);
  const { root, by } = word;
  const isSame = root === contact.root;
  const isFormer = !isSame && contact.former.includes(root);
  const isAhead = word.at > now;
  if (isSame && (by === contact.by || contact.by === 'compared')) {
    const at = by === contact.by && !isAhead ? Math.max(word.at, contact.at) : contact.at;
    const former = together(contact, word);
    const isNews = at !== contact.at || former !== contact.former;
    return { contact: isNews ? { ...contact, at, former } : contact };
  }
  // One clock that is ahead must not outweigh all later words, nor bring back what they have replaced.
  const at = isAhead && isFormer && contact.at > 0 ? 0 : Math.min(word.at, now);
  // What was only accepted had to give way to whatever was shown next, as it does on the device that says so.
  const replacedAt = by === 'accepted' ? Math.max(contact.at, contact.since) : contact.at;
  if (isFormer && replacedAt > 0 && at <= replacedAt) return { contact };

  const known = { ...contact, former: together(contact, word) };
  if (contact.by === 'shown') {
    const heard = settled(known, root, by, Math.max(at, contact.at), now);
    return { contact: heard, ...(isOther(contact, root) && { tell: 'moved' }) };
  }
  const isLater = at > contact.at || (isSame && at === contact.at);
  if (isLater && (by === 'compared' || contact.by === 'accepted'))
    return { contact: settled(known, root, by, at, now) };
  const isDoubt = !isSame && (by === 'compared' || contact.by === 'compared');
  return { contact, ...(isDoubt && { tell: 'doubted' }) };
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

/** Whether keys from another root open what was stored at this time. */
export const mayStillCount = ({ by, settledAt }: Contact, storedAt: number): boolean =>
  by === 'shown' || storedAt < settledAt;
