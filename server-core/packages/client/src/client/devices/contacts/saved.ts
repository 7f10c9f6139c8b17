/** Contacts in the saved state: in the fields of earlier releases, so that an update can be undone without losing a comparison. */
import { setNewest } from '../../../util/newest.ts';
import { userAt } from '../../messages/sessions.ts';
import { withoutExcess } from '../../state/excess.ts';
import type { Client } from '../../types/client.ts';
import type { ClientState, DeviceManifest } from '../../types/state.ts';
import { type SavedDevices, saveDevices } from '../known.ts';
import { type Contact, isSpokenFor, unknownContact } from './record.ts';

/** One for each device of a user, and for those that he had. */
const MAX_AUTHORS = 50;
/** Each costs a hundred bytes in every saved state. */
const MAX_SAVED_AUTHORS = 2000;

export interface SavedContacts {
  /** User id to the root's fingerprint. */
  pins: Record<string, string>;
  /** The same of those whom the user has compared. */
  verified: Record<string, string>;
  /** When the user last said whose a root is. */
  comparedAt?: Record<string, number>;
  /** Refused roots. */
  keyWarnings?: Record<string, string[]>;
  /** When a root moved that the user hasn't accepted. */
  newRoots?: Record<string, number>;
  /** Whom only the homeserver has shown, to this device. */
  strangers?: string[];
  /** Of whom another own device has told: when the first of them began that was shown him. */
  knownSince?: Record<string, number>;
  devices?: SavedDevices;
  /** Signed lists of devices. */
  devMan: Record<string, DeviceManifest>;
  /** "user|author key" of those whom the user's account has certified: it may be deleted by the next start. */
  certified?: string[];
  /** "user|author key|root", as far as the user's word stands behind the root. */
  comparedAuthors?: string[];
  /** What earlier releases don't note; void when one of them has changed the root meanwhile. */
  rootPasts?: Record<string, RootPast>;
}

interface RootPast extends Pick<Contact, 'settledAt' | 'cameAt' | 'former'> {
  readonly root: string;
}

/** As many as there is room for. */
export function authorsIn(c: Client, max: number): string[] {
  const all = [...c.contacts].flatMap(([userId, { authors }]) =>
    Array.from(authors.keys(), (key) => `${userId}|${key}`),
  );
  return withoutExcess(c, all, max, userAt);
}

/** Names as they are saved. */
export function addAuthors(contacts: Map<string, Contact>, names: readonly string[]): void {
  for (const name of names) {
    const [userId = '', key = '', root] = name.split('|');
    const contact = contacts.get(userId) ?? unknownContact();
    contacts.set(userId, contact);
    setNewest(contact.authors, key, root ?? contact.authors.get(key) ?? '', MAX_AUTHORS);
  }
}

/** The saved state takes no room for what there is nothing of. */
const orNone = <T extends object>(field: T): T | undefined =>
  Object.keys(field).length > 0 ? field : undefined;

export function saveContacts(c: Client): SavedContacts {
  const saved = {
    pins: {} as SavedContacts['pins'],
    verified: {} as SavedContacts['verified'],
    comparedAt: {} as Record<string, number>,
    keyWarnings: {} as Record<string, string[]>,
    newRoots: {} as Record<string, number>,
    strangers: [] as string[],
    knownSince: {} as Record<string, number>,
    devMan: {} as SavedContacts['devMan'],
    certified: authorsIn(c, MAX_SAVED_AUTHORS),
    comparedAuthors: [] as string[],
    rootPasts: {} as Record<string, RootPast>,
  };
  for (const [userId, contact] of c.contacts) {
    const { root, by, since, at, settledAt, cameAt, refused, former, authors, learnt } = contact;
    if (learnt.list) saved.devMan[userId] = learnt.list;
    if (!root) continue;
    saved.pins[userId] = root;
    if (by === 'compared') saved.verified[userId] = root;
    if (at > 0) saved.comparedAt[userId] = at;
    if (refused.length > 0) saved.keyWarnings[userId] = [...refused];
    if (by === 'moved') saved.newRoots[userId] = since;
    if (by === 'met') saved.strangers.push(userId);
    if (by === 'told' && since > 0) saved.knownSince[userId] = since;
    for (const [key, maker] of authors)
      if (isSpokenFor(contact) && maker === root) saved.comparedAuthors.push(`${userId}|${key}|${root}`);
    if (former.length > 0 || settledAt !== at) saved.rootPasts[userId] = { root, settledAt, cameAt, former };
  }
  const { pins, verified, devMan, ...others } = saved;
  const some = Object.entries(others).map(([name, field]) => [name, orNone(field)]);
  return { pins, verified, devMan, ...Object.fromEntries(some), devices: saveDevices(c) };
}

/** States of earlier versions may lack any field. */
export function loadContacts(state: Partial<SavedContacts & Pick<ClientState, 'ek'>>): Map<string, Contact> {
  const { pins = {}, verified = {}, comparedAt = {}, newRoots = {}, devMan = {} } = state;
  const strangers = new Set(state.strangers);
  function reasonFor(userId: string): Pick<Contact, 'by' | 'since'> {
    const moved = newRoots[userId] ?? 0;
    if (userId in verified) return { by: 'compared', since: 0 };
    if (moved > 0) return { by: 'moved', since: moved };
    if (comparedAt[userId]) return { by: 'accepted', since: 0 };
    if (strangers.has(userId)) return { by: 'met', since: state.ek?.v2At || 1 };
    return { by: 'told', since: state.knownSince?.[userId] ?? 0 };
  }
  const devices = state.devices ?? {};
  const contacts = new Map<string, Contact>();
  for (const userId of new Set([devMan, pins, verified, devices].flatMap(Object.keys))) {
    const root = verified[userId] ?? pins[userId] ?? '';
    const reason = reasonFor(userId);
    const at = comparedAt[userId] ?? 0;
    const past = state.rootPasts?.[userId];
    const contact = {
      ...unknownContact(),
      ...reason,
      root,
      at,
      settledAt: at || (reason.by === 'compared' ? Date.now() : 0),
      cameAt: newRoots[userId] ?? 0,
      refused: state.keyWarnings?.[userId] ?? [],
      ...(past?.root === root && past),
    };
    const [devs, list] = [devices[userId], devMan[userId]];
    if (devs) contact.learnt.devices = { devs, at: 0 };
    if (list) contact.learnt.list = list;
    contacts.set(userId, contact);
  }
  addAuthors(contacts, [...(state.certified ?? []), ...(state.comparedAuthors ?? [])]);
  return contacts;
}
