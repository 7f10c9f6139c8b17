/** Tries the envelopes that wait for their key again, and asks for the keys they need. */
import { DAY_MS } from '@tarvesk/basics';
import { isRecent } from '../../util/throttle.ts';
import { showLate } from '../delivery/ingest.ts';
import { unreadable } from '../inbound/ratchet.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';
import type { EpochKeys } from './types.ts';
import { isEditOnly, lacksKey, WaitingList } from './waiting-list.ts';

/** How long an envelope waits for its key. After that the key's owner no longer answers. */
const GIVE_UP_MS = 30 * DAY_MS;
/** An envelope that waited longer is shown without a sound. */
const LATE_MS = 120_000;
/** How many envelopes wait for their keys at most. The host writes all of them each time it saves the state. */
const MAX = 1000;
/** When more would wait, reading stops until the oldest of them has waited this long: its key may only be late. */
const PAUSE_MS = 20_000;

export function waitingEnvelopes(c: Client) {
  const waiting = new WaitingList();

  /** Shows the message as unreadable, and asks the sender to send it again. */
  function giveUp(
    entry: PendingEnvelope,
    failure: ClientEvent = unreadable(entry.env, 'нет ключа эпохи'),
  ): void {
    const { from, fromDevice = null, roomId = null, kind } = entry.env;
    if (kind === 'ek-share') return;
    c.delivery.track({ p: showLate(c, failure, { ...entry, isEdit: isEditOnly(entry) }) });
    // The message counts as lost now. The repair looks for it in the history first, then asks the sender.
    c.repair.renewSession(from, fromDevice, roomId);
  }

  function show(event: ClientEvent, entry: PendingEnvelope): void {
    const { env, seq, at, isMissed = c.epoch.now() - at > LATE_MS } = entry;
    const isEdit = isEditOnly(entry) || Boolean(env.edit && c.envelopes.isSeen(env));
    // The homeserver no longer has the message: it stays in the saved state until the host has stored it.
    c.epoch.opened.add(entry);
    const stored = () => {
      c.epoch.opened.delete(entry);
      return () => c.epoch.opened.add(entry);
    };
    c.delivery.track({ seq, p: showLate(c, event, { ...entry, isMissed, isEdit }), stored });
  }

  /** Gives up the oldest envelopes when too many wait. True while their keys may still come. */
  function isFull(): boolean {
    while (waiting.size > MAX) {
      const entry = waiting.firstToGo();
      if (!entry || isRecent(entry.at, PAUSE_MS)) return true;
      waiting.take(entry);
      giveUp(entry);
    }
    return false;
  }

  return {
    waiting,
    opened: new Set(),

    mustPause: isFull,

    park(env, seq, srvAt = null) {
      // Messages from a page of the history may be months old, and are shown without a sound.
      const isOld = srvAt !== null && c.nowMs() - srvAt > LATE_MS;
      const isMissed = (isOld || c.delivery.isMissed(srvAt)) && { isMissed: true as const };
      waiting.add({ env, seq, at: c.epoch.now(), srvAt, ...isMissed });
      isFull();
      c.duties.doSoon('epochKeys');
    },

    retryParked(owner = null) {
      // Before the host takes events, an opened text would be shown to nobody.
      if (!c.link.onEvent) return;
      const now = c.epoch.now();
      for (const entry of owner === null ? [...waiting] : waiting.of(owner)) {
        // An earlier entry may have brought keys. With them the whole list was tried, and this entry is done.
        if (waiting.find(entry.env) !== entry) continue;
        const event = c.inbound.decode(entry.env, true, { at: entry.srvAt });
        const mayOpenLater = lacksKey(event, entry.env) && now - entry.at < GIVE_UP_MS;
        if ((event.error && mayOpenLater) || !waiting.take(entry)) continue;
        if (event._ignore) continue;
        if (event.error) giveUp(entry, event);
        else show(event, entry);
      }
    },

    requestMissing(owner = null) {
      // While the sender's devices are unknown, nobody is asked for the key. It may be here already, in an envelope
      // that can't be opened yet.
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
      return waiting.size + Number(!c.epoch.isBackupKnown);
    },
  } satisfies Partial<EpochKeys>;
}
