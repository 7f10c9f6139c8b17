/** Tries the envelopes that wait for their key again, and asks for the keys they need. */
import { DAY_MS, KEPT } from '@tarvesk/basics';
import { isRecent } from '../../util/throttle.ts';
import { showLate } from '../delivery/emit.ts';
import { unreadable } from '../inbound/ratchet.ts';
import { PLACES } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';
import type { EpochKeys } from './types.ts';
import { isEditOnly, lacksKey, WaitingList } from './waiting-list.ts';

/** By then the owner of the key no longer answers. */
const GIVE_UP_MS = 30 * DAY_MS;
/** An envelope that waited longer is shown without a sound. */
const LATE_MS = 120_000;
/** How long reading stops for the keys of a contact, until they come: one who never gives any must hold up nobody else. */
const PAUSE_MS = 20_000;

/** Contacts, to when reading stopped for them first. */
const newPauses = () => new Map<string, number>();

export function waitingEnvelopes(c: Client) {
  const waiting = new WaitingList();

  /** Shown as unreadable, and the sender is asked to send it again. */
  function giveUp(
    entry: PendingEnvelope,
    failure: ClientEvent = unreadable(entry.env, 'нет ключа эпохи'),
  ): void {
    const { from, fromDevice = null, roomId = null, kind } = entry.env;
    if (kind === 'ek-share') return;
    c.delivery.track({ p: showLate(c, failure, { ...entry, isEdit: isEditOnly(entry) }) });
    // It is known as lost by then, so the history is asked for it first.
    c.repair.renewSession(from, fromDevice, roomId);
  }

  function show(event: ClientEvent, entry: PendingEnvelope): void {
    const { env, seq, at, isMissed = c.epoch.now() - at > LATE_MS } = entry;
    const isEdit = isEditOnly(entry) || Boolean(env.edit && c.envelopes.isSeen(env));
    // The homeserver has forgotten it, so the state keeps it until the host has stored the text.
    c.epoch.opened.add(entry);
    const stored = () => {
      c.epoch.opened.delete(entry);
      return () => c.epoch.opened.add(entry);
    };
    c.delivery.track({ seq, p: showLate(c, event, { ...entry, isMissed, isEdit }), stored });
  }

  /** What waited when the app was opened has had its time. */
  function mayStillOpen({ env: { from }, at }: PendingEnvelope): boolean {
    if (!isRecent(at, PAUSE_MS)) return false;
    const pauses = c.link.connection.own(newPauses);
    const since = pauses.get(from) ?? Date.now();
    pauses.set(from, since);
    return isRecent(since, PAUSE_MS);
  }

  function makeRoom(): void {
    if (waiting.places <= PLACES) return;
    const strangers = c.epoch.strangersAmong(waiting.senders());
    while (waiting.places > PLACES * KEPT) {
      const entry = waiting.firstToGo(strangers);
      // Strangers may never give their keys.
      const isFriend = entry && !strangers.has(entry.env.from);
      if (!entry || (isFriend && mayStillOpen(entry)) || !waiting.take(entry)) return;
      giveUp(entry);
    }
  }

  return {
    waiting,
    opened: new Set(),

    mustPause() {
      makeRoom();
      return waiting.places > PLACES;
    },

    park(env, seq, srvAt = null) {
      // A page of the history may bring it months later.
      const isOld = srvAt !== null && c.nowMs() - srvAt > LATE_MS;
      const isMissed = (isOld || c.delivery.isMissed(srvAt)) && { isMissed: true as const };
      waiting.add({ env, seq, at: c.epoch.now(), srvAt, ...isMissed });
      makeRoom();
      c.duties.doSoon('epochKeys');
    },

    retryParked(owner = null) {
      // Opened before the host takes it, a text would be shown to nobody.
      if (!c.link.onEvent) return;
      const now = c.epoch.now();
      for (const entry of owner === null ? [...waiting] : waiting.of(owner)) {
        // A share that opens retries the list itself, and the key of a ratchet message opens it once.
        if (waiting.find(entry.env) !== entry) continue;
        const event = c.inbound.decode(entry.env, true, { at: entry.srvAt });
        const mayOpenLater = lacksKey(event, entry.env) && now - entry.at < GIVE_UP_MS;
        if ((event.error && mayOpenLater) || !waiting.take(entry)) continue;
        const { from } = entry.env;
        // Whoever has given all his keys may need a while for the next ones, too.
        if (!event.error && !waiting.has(from)) c.link.connection.own(newPauses).delete(from);
        if (event._ignore) continue;
        if (event.error) giveUp(entry, event);
        else show(event, entry);
      }
    },

    requestMissing(owner = null) {
      // Where the sender's keys are still to be read, his key may be here already, and he is asked after that.
      for (const { env } of owner ? waiting.of(owner) : waiting)
        if (env.ek && (owner || c.epoch.senderKey(env.from, env.fromDevice)))
          void c.epoch.request(env.from, env.ek.id);
    },

    takeMessage({ msgId, from }) {
      const entry = waiting.find({ from, msgId }) ?? waiting.find({ from, msgId, edit: true });
      return entry && !isEditOnly(entry) && waiting.take(entry) ? entry : undefined;
    },

    async start() {
      if (!c.epoch.isBackupKnown) await c.epoch.restoreBackup();
      await c.epoch.ensure();
      c.epoch.retryParked();
      c.epoch.requestMissing();
      return [...waiting].length + Number(!c.epoch.isBackupKnown);
    },
  } satisfies Partial<EpochKeys>;
}
