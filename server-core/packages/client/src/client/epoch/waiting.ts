/** Tries the envelopes that wait for their key again, and asks for the keys they need. */
import { DAY_MS } from '@tarvesk/basics';
import { isRecent } from '../../util/throttle.ts';
import { showLate } from '../delivery/emit.ts';
import { unreadable } from '../inbound/ratchet.ts';
import { PLACES } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';
import type { EpochKeys } from './types.ts';
import { addWaiting, firstToGo, isEditOnly, lacksKey, placesTaken, takeExcess } from './waiting-list.ts';

/** By then the owner of the key no longer answers. */
const GIVE_UP_MS = 30 * DAY_MS;
/** An envelope that waited longer is shown without a sound. */
const LATE_MS = 120_000;
/** How long reading stops for the keys of a contact, until they come: one who never gives any must hold up nobody else. */
const PAUSE_MS = 20_000;
/** Rows that are read between two questions. */
const MARGIN = 25;

/** Contacts, to when reading stopped for them first. */
const newPauses = () => new Map<string, number>();

export function waitingEnvelopes(c: Client) {
  /** Places that are free at least: counting thousands with each new one would take longer than opening it. */
  let free = 0;

  /** Shown as unreadable, and the sender is asked to send it again. */
  function giveUp(
    entry: PendingEnvelope,
    failure: ClientEvent = unreadable(entry.env, 'нет ключа эпохи'),
  ): void {
    const { from, fromDevice = null, roomId = null, kind } = entry.env;
    if (kind === 'ek-share') return;
    c.repair.renewSession(from, fromDevice, roomId);
    c.delivery.track({ p: showLate(c, failure, { ...entry, isEdit: isEditOnly(entry) }) });
  }

  function show(event: ClientEvent, entry: PendingEnvelope): void {
    const { env, seq, at, isMissed = c.epoch.now() - at > LATE_MS } = entry;
    c.link.connection.own(newPauses).delete(env.from);
    const isEdit = isEditOnly(entry) || Boolean(env.edit && c.envelopes.isSeen(env));
    // The homeserver has forgotten it, so the state keeps it until the host has stored the text.
    c.epoch.opened.add(entry);
    const stored = () => {
      c.epoch.opened.delete(entry);
      return () => c.epoch.opened.add(entry);
    };
    c.delivery.track({ seq, p: showLate(c, event, { ...entry, isMissed, isEdit }), stored });
  }

  /** False when the entry is gone already. */
  function take(entry: PendingEnvelope): boolean {
    const place = c.ek.pending.indexOf(entry);
    if (place >= 0) c.ek.pending.splice(place, 1);
    return place >= 0;
  }

  return {
    opened: new Set(),

    mustPause() {
      if (free > MARGIN) return false;
      // What waited when the app was opened has had its time.
      const recent = c.ek.pending.filter(({ at }) => isRecent(at, PAUSE_MS));
      if (placesTaken(recent) + MARGIN < PLACES) return false;
      const from = firstToGo(c, recent)?.env.from ?? '';
      // Strangers give way to each other: they may never give any.
      if (c.epoch.isStranger(from)) return false;
      const pauses = c.link.connection.own(newPauses);
      const since = pauses.get(from) ?? Date.now();
      pauses.set(from, since);
      return isRecent(since, PAUSE_MS);
    },

    park(env, seq, srvAt = null) {
      const isMissed = c.delivery.isMissed(srvAt) && { isMissed: true as const };
      addWaiting(c.ek, { env, seq, at: c.epoch.now(), srvAt, ...isMissed });
      free -= placesTaken(c.ek.pending.slice(-1));
      if (free < 0) {
        for (const entry of takeExcess(c)) giveUp(entry);
        free = PLACES - placesTaken(c.ek.pending);
      }
      c.duties.doSoon('epochKeys');
    },

    retryParked(owner = null) {
      // Opened before the host takes it, a text would be shown to nobody.
      if (!c.link.onEvent) return;
      const now = c.epoch.now();
      for (const entry of [...c.ek.pending]) {
        // A share that opens retries the list itself, and the key of a ratchet message opens it once.
        if ((owner && entry.env.from !== owner) || !c.ek.pending.includes(entry)) continue;
        const event = c.inbound.decode(entry.env, true, { at: entry.srvAt });
        const mayOpenLater = lacksKey(event, entry.env) && now - entry.at < GIVE_UP_MS;
        if ((event.error && mayOpenLater) || !take(entry) || event._ignore) continue;
        if (event.error) giveUp(entry, event);
        else show(event, entry);
      }
    },

    requestMissing(owner = null) {
      // Where the sender's keys are still to be read, his key may be here already, and he is asked after that.
      const isDue = ({ from, fromDevice }: ReceivedEnvelope): boolean =>
        owner ? owner === from : Boolean(c.epoch.senderKey(from, fromDevice));
      for (const { env } of c.ek.pending) if (env.ek && isDue(env)) void c.epoch.request(env.from, env.ek.id);
    },

    takeMessage({ msgId, from }) {
      const entry = c.ek.pending.find(
        (waiting) => waiting.env.msgId === msgId && waiting.env.from === from && !isEditOnly(waiting),
      );
      return entry && take(entry) ? entry : undefined;
    },

    async start() {
      if (!c.epoch.isBackupKnown) await c.epoch.restoreBackup();
      await c.epoch.ensure();
      c.epoch.retryParked();
      c.epoch.requestMissing();
      // Last, since it may have to wait for silent homeservers.
      await c.epoch.compareRoots();
      return c.ek.pending.length + Number(!c.epoch.isBackupKnown);
    },
  } satisfies Partial<EpochKeys>;
}
