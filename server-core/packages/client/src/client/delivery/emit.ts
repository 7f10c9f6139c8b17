/** The way of every decoded item: to the host, to those that can't be opened yet, or folded with others of its kind. */
import { errorMessage } from '@tarvesk/basics';
import { lacksKey } from '../epoch/waiting-list.ts';
import { PLACES, placesOf, withoutExcess } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { asEdit, judgeRow, PARKED } from './rows.ts';
import type { Delivery, Late } from './types.ts';
import { placeOf, SHOWING, shownId } from './waiting.ts';

const MESSAGE_KINDS = new Set<string | undefined>([
  'text',
  'attachment',
  'gift',
  'edit',
  'invited',
  'tovels',
]);

/** What comes again once the host had failed on it, or didn't listen yet. Of the rest a later event may have replaced it. */
const REPEATED = new Set<unknown>([...SHOWING, 'delete', 'conv-purge', 'key-changed', 'key-unverified']);

/** Calls are none: whether one still rings is said by its `late`. */
const isMessageLike = (event: ClientEvent): boolean =>
  MESSAGE_KINDS.has(event.kind) || (Boolean(event.error) && !event.roomId);

/** A ratchet message of a room's old history: its key is spent, waiting cannot help. */
const isSpentRoomRow = ({ roomId, error, _ek, _ekBad }: ClientEvent): boolean =>
  Boolean(roomId) && error === 'history-quiet' && !_ek && !_ekBad;

const isNamed = (id: unknown, events: readonly ClientEvent[]): boolean =>
  Boolean(id) && events.some((event) => shownId(event) === id);

/** Own devices also name the message that they change: only the copy of a sent one stands for it. */
const isMessageItself = ({ _self, kind }: ClientEvent): boolean => !_self || kind === 'sync-sent';

/** Shows what opened, or was given up, after it had waited. Gives what the host makes of it. */
export function showLate(
  c: Client,
  event: ClientEvent,
  { env, isEdit, seq, srvAt, isMissed }: Late & { isMissed?: boolean },
): unknown {
  const { from, msgId, kind } = env;
  // Nobody misses a greeting: the user would see a message that never was one.
  if (event.error && kind === 'hs') return null;
  // Another copy of the same envelope cannot help.
  if (event.error && msgId) c.repair.noteLost(from, msgId);
  // An edit bears its message's id, which may itself be still to come.
  if (!event.error && !isEdit) c.envelopes.markSeen(env);
  const late = Object.assign(isEdit ? asEdit(c, event) : event, seq > 0 && { seq }) as ClientEvent;
  late.at = srvAt ?? late.at;
  if (isMissed && isMessageLike(late)) late._catchup = true;
  const applied = c.delivery.emit(late);
  c.messages.confirm(late);
  return applied;
}

export function emitting(c: Client): Pick<Delivery, 'isGone' | 'emit' | 'ingest' | 'repeatUnhandled'> {
  let purgedEvents = 0;
  /** Unhandled ones that the host works on. */
  const inHand = new Set<ClientEvent>();

  function forget(kept: ClientEvent): void {
    // An edit would be undone by its message, if that came again alone.
    if (isNamed(shownId(kept), c.unhandled.slice(0, c.unhandled.indexOf(kept)))) return;
    c.unhandled = c.unhandled.filter((event) => event !== kept);
    c.delivery.track({});
  }

  /** The state keeps it until the host has taken it. */
  function keepUntil(taken: unknown, kept?: ClientEvent): void {
    if (!kept) return;
    if (taken instanceof Promise) {
      inHand.add(kept);
      const release = () => inHand.delete(kept);
      taken.then(() => forget(kept)).then(release, release);
    } else forget(kept);
  }

  /** The homeserver forgets what was confirmed, and its key is spent: only the saved state can still have the event. */
  function keepUnhandled(event: ClientEvent): ClientEvent | undefined {
    if (!REPEATED.has(event.kind)) return undefined;
    try {
      // The host may have put anything into it.
      const copy: ClientEvent = JSON.parse(JSON.stringify(event));
      c.unhandled = withoutExcess(c, [...c.unhandled, copy], PLACES, ({ from }) => from ?? '', placesOf);
      c.delivery.track({});
      return copy;
    } catch {
      // It can't be saved; the log names it.
      return undefined;
    }
  }

  function logPurged(event: ClientEvent): void {
    const dropped = ++purgedEvents;
    if (dropped > 20 && dropped % 100 !== 0) return;
    const { peer } = placeOf(event);
    c._log(
      `[purge] отброшено по метке «чат стёрт»: ${event.kind} ${peer} seq=${event.seq ?? 0} (всего ${dropped})`,
    );
  }

  return {
    isGone(event) {
      const isPurged = c.isPurgedEvent(event);
      if (isPurged) logPurged(event);
      else if (event.kind === 'delete' && event.msgId) c.delivery.deleted.forget([event.msgId], event);
      else if (event.kind === 'conv-purge' && event.peer) c.delivery.deleted.forget(event.msgIds, event);
      return isPurged || c.delivery.deleted.brings(event) || c.rooms.isOutdated(event);
    },

    emit(event, kept) {
      const id = shownId(event);
      const fail = (error: unknown): ClientEvent | undefined => {
        c._log(`[sync] приложение не обработало событие ${event.kind} ${id}: ${errorMessage(error)}`);
        return kept ? undefined : keepUnhandled(event);
      };
      // Whatever fails on one event, here or in the host, the next must still come.
      try {
        c.calls.judge(event);
        if (!c.link.onEvent && !event._ignore) keepUnhandled(event);
        if (!c.link.onEvent || event._ignore || c.delivery.isGone(event)) {
          keepUntil(null, kept);
          return null;
        }
        judgeRow(c, event);
        delete event._env;
        delete event._q;
        if (isMessageLike(event)) {
          if (c.delivery.isMissed(event.at)) event._catchup = true;
          c.delivery.prolongCatchUp();
        }
        // Hosts may answer too: what is asked for twice at once gets one answer.
        if (event.kind === 'rekey' && event.from)
          c.repair.answerRekey(event.from, event.want).catch(() => {});
        if (!kept && isNamed(id, c.unhandled)) kept = keepUnhandled(event);
        const applied = c.link.onEvent(event);
        c.rooms.noteTold(event, applied);
        keepUntil(applied, kept);
        if (!(applied instanceof Promise)) return applied;
        const { late } = c.delivery.commits.batch();
        return Promise.race([applied, late.promise]).catch((error) => keepUntil(applied, fail(error)));
      } catch (error) {
        fail(error);
        return null;
      }
    },

    repeatUnhandled() {
      for (const kept of c.unhandled.filter((event) => !inHand.has(event)))
        c.delivery.emit(structuredClone(kept), kept);
    },

    ingest(item) {
      if (item._ignore) return null;
      if (c.delivery.deferSignal(item)) return null;
      const { msgId, _env: envelope, _q: queue } = item;
      if (item.error && envelope && msgId && !isSpentRoomRow(item)) {
        const { seq = 0, at = null } = item;
        if (lacksKey(item, envelope)) {
          // From now on it is part of the saved state, so the homeserver may forget it.
          c.epoch.park(envelope, seq, at);
          return null;
        }
        const isEdit = item.kind === 'edit';
        c.delivery.keepUndecrypted({ env: envelope, isEdit, seq, srvAt: at, ...(queue && { queue }) });
        return PARKED;
      }
      const waited =
        msgId && isMessageItself(item)
          ? (c.delivery.clearUndecrypted(item) ?? c.epoch.takeMessage(item))
          : undefined;
      if (!waited || item.kind !== 'edit') return c.delivery.emit(item);
      // The host has not got the message yet: its new form is the first that it sees.
      const kind = item.attachment ? 'attachment' : 'text';
      const p = showLate(c, { ...item, kind } as ClientEvent, { ...waited, isEdit: false });
      c.delivery.track({ seq: waited.seq, p });
      return p;
    },
  };
}
