/** Where every decoded item goes: to the host, or among those that nothing opens yet. */
import { lacksKey } from '../epoch/waiting-list.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { isMessageLike } from './emit.ts';
import { asEdit, PARKED } from './rows.ts';
import type { Arrival, Delivery } from './types.ts';

/** Whether an event is an old room message whose key is spent. Waiting can't help it. */
const isSpentRoomRow = ({ roomId, error, _ek, _ekBad }: ClientEvent): boolean =>
  Boolean(roomId) && error === 'history-quiet' && !_ek && !_ekBad;

/**
 * Whether an event is the message itself. Own devices also use its id for changes, so of theirs only the copy of a sent
 * message is.
 */
const isMessageItself = ({ _self, kind }: ClientEvent): boolean => !_self || kind === 'sync-sent';

/** Shows a message that has waited and was opened now, or given up. Returns the host's result. */
export function showLate(
  c: Client,
  event: ClientEvent,
  { env, isEdit, seq, srvAt, isMissed }: Arrival & { isMissed?: boolean },
): unknown {
  const { from, msgId, kind } = env;
  // A handshake that never opens is no lost message: the user would see an error where nobody wrote anything.
  if (event.error && kind === 'hs') return null;
  // The sender is asked to seal the message anew, since the same envelope would fail again.
  if (event.error && msgId) c.repair.noteLost(from, msgId);
  // An edit has the id of its message. Were it marked as seen, the message itself would be dropped when it comes.
  if (!event.error && !isEdit) c.envelopes.markSeen(env);
  const late = Object.assign(isEdit ? asEdit(c, event) : event, seq > 0 && { seq }) as ClientEvent;
  late.at = srvAt ?? late.at;
  if (isMissed && isMessageLike(late)) late._catchup = true;
  const taken = c.delivery.emit(late);
  c.messages.confirm(late);
  return taken;
}

export function ingesting(c: Client): Pick<Delivery, 'ingest'> {
  function keep(event: ClientEvent, arrival: Arrival): typeof PARKED | null {
    const { env, seq, srvAt } = arrival;
    if (!lacksKey(event, env)) {
      c.delivery.keepUndecrypted(arrival);
      return PARKED;
    }
    // The message is now part of the saved state, so the homeserver may forget it.
    c.epoch.park(env, seq, srvAt);
    return null;
  }

  return {
    ingest(event, arrival) {
      if (event._ignore || c.delivery.deferSignal(event)) return null;
      const { error, msgId } = event;
      if (error && msgId && arrival && !isSpentRoomRow(event)) return keep(event, arrival);
      const waited =
        msgId && isMessageItself(event)
          ? (c.delivery.clearUndecrypted(event) ?? c.epoch.takeMessage(event))
          : undefined;
      if (!waited || event.kind !== 'edit') return c.delivery.emit(event);
      // This edit has opened before its message, so the host gets the new text as the message.
      const kind = event.attachment ? 'attachment' : 'text';
      const p = showLate(c, { ...event, kind } as ClientEvent, { ...waited, isEdit: false });
      c.delivery.track({ seq: waited.seq, p });
      return p;
    },
  };
}
