/** The only writer of what is believed of contacts: `record` says what becomes of a word, and here stands what follows from it. */
import { AppError } from '@tarvesk/basics';
import { fingerprintOf } from '@tarvesk/crypto';
import { EK_ACTIVE_MS } from '../../epoch/rotation.ts';
import type { Client } from '../../types/client.ts';
import { servedRoot } from '../registry.ts';
import { forgetSenders } from '../senders.ts';
import type { Devices, DevicesMembers } from '../types.ts';
import {
  accept,
  type Change,
  type Contact,
  compare,
  hear,
  isReplaced,
  isSpokenFor,
  meet,
  movedAt,
  unknownContact,
  unverify,
} from './record.ts';
import { loadContacts } from './saved.ts';

type Verb = (contact: Contact, now: number) => Change;

export const KEY_CHANGED = 'Ключ собеседника сменился — сверьте код безопасности';

export function contacts(c: Client) {
  const contactOf = (userId: string): Contact => c.contacts.get(userId) ?? unknownContact();

  function tell(userId: string, { contact, tell: what }: Change, heard: string): void {
    const isMoved = what === 'moved';
    c.devices.reportKey({
      kind: 'key-changed',
      userId,
      deviceId: null,
      oldFp: (isMoved && contact.former.at(-1)) || contact.root,
      newFp: isMoved ? contact.root : heard,
      verified: contact.by === 'compared',
      blocked: !isMoved,
      ...(isMoved && isSpokenFor(contact) && { accepted: true }),
      ...(userId === c.userId && { self: true }),
    });
  }

  /** Others may have been in the contact's place: they read nothing that is written from now on, and say nothing new. */
  function shutOut(userId: string, before: Contact, after: Contact, isMoved: boolean, isSaid: boolean): void {
    const since = movedAt(before);
    if (isMoved && since > 0) c.rooms.renewKeysSince(since);
    if (!isSpokenFor(after)) {
      if (isMoved) c.contacts.set(userId, { ...after, since: c.epoch.startAnew(userId) });
      return;
    }
    if (!isMoved && after.by === before.by) return;

    forgetSenders(c, userId);
    if (after.cameAt > 0) c.rooms.keys.doubtMaker(userId);
    // Another own device may have been shown somebody else in his place, and have given him the present key, and that of any
    // room, also of one that the homeserver shows without the contact.
    const isNews = isMoved || isSaid;
    if (isNews && after.by === 'compared') c.rooms.renewKeysSince(0);
    if (isNews || since > (c.epoch.current()?.createdAt ?? 0)) c.epoch.startAnew(userId, true);
  }

  /** `heard`: whom the homeserver or an own device names; empty: the user speaks himself. */
  function take(userId: string, verb: Verb, heard: string): void {
    const before = contactOf(userId);
    const change = verb(before, c.nowMs());
    const { contact, tell: what } = change;
    if (contact !== before) {
      const isMoved = what === 'moved' || isReplaced(before, contact);
      const cameAt = isMoved ? Date.now() : contact.cameAt;
      // The homeserver tells the time as well: it could have the word begin in years.
      const settledAt = Math.min(contact.settledAt, Date.now());
      const dated = { ...contact, settledAt, cameAt };
      c.contacts.set(userId, dated);
      shutOut(userId, before, dated, isMoved, !heard);
      // The app may end before anything else has to be saved.
      c.delivery.track({});
    }
    if (change.tell) tell(userId, change, heard);
  }

  /** The user's own word, which his other devices have to hear. */
  function say(userId: string, verb: Verb): void {
    take(userId, verb, '');
    contactOf(userId).learnt.told.clear();
    c.epoch.backupSoon();
    void c.epoch.tellMine([], new Map([[userId, contactOf(userId)]]));
  }

  return {
    async acceptKeyChange(userId, newFp) {
      const served = await servedRoot(c, userId);
      const { root, refused } = contactOf(userId);
      // Of several that were refused the user has to name one.
      const shown = refused.length === 1 ? refused : [];
      const named = newFp ? [newFp] : [root || served, ...shown];
      // The homeserver chooses what it serves now.
      if (!named.includes(served)) {
        c.devices.meet(userId, served);
        throw new AppError(KEY_CHANGED, { code: 'key-changed' });
      }
      say(userId, (contact, now) => accept(contact, served, now));
      return served;
    },

    devices: {
      known: contactOf,
      rootOf: (userId) => (userId === c.userId ? c.fingerprint : contactOf(userId).root) ?? '',
      // The own devices know the account's key by its own name, and nobody tells them of a comparison with oneself.
      isCompared: (userId) => userId !== c.userId && contactOf(userId).by === 'compared',

      sharedSince(userId, slackMs = EK_ACTIVE_MS) {
        const { by, since } = contactOf(userId);
        if (by === 'moved' || since === 0) return since;
        // The clock may have been ahead on that day.
        return Math.max(1, Math.min(since, Date.now()) - slackMs);
      },

      ensureKeyFor(userId) {
        const contact = contactOf(userId);
        // The root moved while the clock was ahead, or twice in a minute: no key would be new enough for long.
        if (movedAt(contact) > (c.epoch.current()?.createdAt ?? 0))
          c.contacts.set(userId, { ...contact, since: c.epoch.startAnew(userId) });
      },

      learnt(userId) {
        const contact = contactOf(userId);
        c.contacts.set(userId, contact);
        return contact.learnt;
      },

      meet(userId, root) {
        const own = { ...contactOf(c.userId), root: c.fingerprint ?? '' };
        if (userId !== c.userId) take(userId, (contact, now) => meet(contact, root, now, c.ek.v2At), root);
        else if (root !== own.root) tell(userId, { contact: own, tell: 'blocked' }, root);
        return c.devices.rootOf(userId) === root;
      },

      hear(userId, word) {
        if (userId !== c.userId) take(userId, (contact, now) => hear(contact, word, now), word.root);
      },

      compare: (userId, root) => say(userId, (contact, now) => compare(contact, root, now)),
      unverify: (userId) => say(userId, unverify),

      adopt(state) {
        for (const [userId, older] of loadContacts(state)) {
          // Of the own devices this login knows more.
          if (!older.root) continue;
          const own = contactOf(userId);
          if (own.root) c.devices.hear(userId, older);
          const known = own.root ? contactOf(userId) : older;
          const authors = new Map([...older.authors, ...own.authors]);
          const learnt = known.root === older.root ? { ...older.learnt, ...known.learnt } : known.learnt;
          c.contacts.set(userId, { ...known, authors, learnt });
        }
      },

      reportKey(event) {
        const { told } = c.devices.learnt(event.userId);
        // Anybody can send a new unsigned key with each message.
        const what = event.kind === 'key-unverified' ? `unsigned|${event.blocked}` : event.newFp;
        if (told.has(what)) return;
        told.add(what);
        c.delivery.track({ p: c.delivery.emit({ ...event, at: Date.now() }) });
      },

      isRootOf(userId, pgpPublicKey) {
        const root = c.devices.rootOf(userId);
        return !root || fingerprintOf(pgpPublicKey) === root;
      },
    },
  } satisfies Partial<DevicesMembers> & { devices: Partial<Devices> };
}
