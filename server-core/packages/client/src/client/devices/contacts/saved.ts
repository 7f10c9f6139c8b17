/** Contacts in the saved state: in the fields of earlier releases, so that an update can be undone without losing a comparison. */
import type { DeviceManifest } from '../../types/state.ts';
import { loadDevices, type SavedDevices, saveDevices } from '../known.ts';
import { type Contact, DEVICE_BEGAN, unknownContact } from './record.ts';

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
  devices?: SavedDevices;
  /** Signed lists of devices. */
  devMan: Record<string, DeviceManifest>;
  /** "user|author key|root", as far as the user's word stands behind the root. */
  comparedAuthors?: string[];
  /** The present root and those before it; void when an earlier release has changed the present one. */
  formerRoots?: Record<string, string[]>;
}

type Contacts = ReadonlyMap<string, Contact>;

export function saveContacts(contacts: Contacts): SavedContacts {
  const fieldOf = <T>(value: (contact: Contact) => T | false | undefined): Record<string, T> =>
    Object.fromEntries(
      Array.from(contacts, ([userId, contact]) => [userId, value(contact)] as const).filter(
        (entry): entry is [string, T] => Boolean(entry[1]),
      ),
    );
  const orNone = <T>(field: Record<string, T>): Record<string, T> | undefined =>
    Object.keys(field).length > 0 ? field : undefined;
  const some = {
    comparedAt: orNone(fieldOf(({ at }) => at)),
    keyWarnings: orNone(fieldOf(({ refused }) => refused.length > 0 && [...refused])),
    newRoots: orNone(fieldOf(({ since }) => since > 0 && since)),
    strangers: Object.keys(fieldOf(({ since }) => since === DEVICE_BEGAN)),
    devices: saveDevices(contacts),
    comparedAuthors: Array.from(contacts).flatMap(([userId, { root, by, learnt }]) =>
      by === 'shown' ? [] : Array.from(learnt.authors, (key) => `${userId}|${key}|${root}`),
    ),
    formerRoots: orNone(fieldOf(({ root, former }) => former.length > 0 && [root, ...former])),
  };
  const told = Object.entries(some).filter(
    ([, value]) => value && (!Array.isArray(value) || value.length > 0),
  );
  return {
    pins: fieldOf(({ root }) => root),
    verified: fieldOf(({ root, by }) => by === 'compared' && root),
    devMan: fieldOf(({ learnt }) => learnt.list),
    ...Object.fromEntries(told),
  };
}

/** States of earlier versions may lack any field. */
export function loadContacts(state: Partial<SavedContacts>): Map<string, Contact> {
  const { pins = {}, verified = {}, comparedAt = {}, keyWarnings = {}, newRoots = {}, devMan = {} } = state;
  const strangers = new Set(state.strangers);
  const devices = loadDevices(state.devices);
  const contacts = new Map<string, Contact>();
  for (const userId of new Set([...Object.keys({ ...devMan, ...pins, ...verified }), ...devices.keys()])) {
    const root = verified[userId] ?? pins[userId] ?? '';
    const at = comparedAt[userId] ?? 0;
    const since = newRoots[userId] ?? (strangers.has(userId) ? DEVICE_BEGAN : 0);
    const [last, ...former] = state.formerRoots?.[userId] ?? [];
    const contact = unknownContact();
    const [known, list] = [devices.get(userId), devMan[userId]];
    contacts.set(userId, {
      root,
      by: userId in verified ? 'compared' : at > 0 && since === 0 ? 'accepted' : 'shown',
      at,
      since: userId in verified ? 0 : since,
      refused: keyWarnings[userId] ?? [],
      former: last === root ? former : [],
      learnt: { ...contact.learnt, ...(known && { devices: known }), ...(list && { list }) },
    });
  }
  for (const mark of state.comparedAuthors ?? []) {
    const [userId = '', key = '', root] = mark.split('|');
    const contact = contacts.get(userId);
    if (contact && contact.root === root) contact.learnt.authors.add(key);
  }
  return contacts;
}
