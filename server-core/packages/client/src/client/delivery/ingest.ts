/** Where every decoded item goes: to the host, or among those that nothing opens yet. */
import { lacksKey } from '../epoch/waiting-list.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { isMessageLike } from './emit.ts';
import { asEdit, PARKED } from './rows.ts';
import type { Arrival, Delivery } from './types.ts';

/** A ratchet message of a room's old history: its key is spent, waiting cannot help. */
const isSpentRoomRow = ({ roomId, error, _ek, _ekBad }: ClientEvent): boolean =>
  Boolean(roomId) && error === 'history-quiet' && !_ek && !_ekBad;

/** Own devices bear the id of a message also when they only change it. The copy of a sent message alone is the message itself. */
const isMessageItself = ({ _self, kind }: ClientEvent): boolean => !_self || kind === 'sync-sent';

/** Shows a message that has waited and was opened now, or given up. Returns the host's result. */
export function showLate(
  c: Client,
  event: ClientEvent,
  { env, isEdit, seq, srvAt, isMissed }: Arrival & { isMissed?: boolean },
): unknown {
  const { from, msgId, kind } = env;
  // A greeting that never opens is no lost message: the user would see an error where nobody wrote anything.
  if (event.error && kind === 'hs') return null;
  // The sender has to seal the message anew: the same envelope would fail again.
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
    // From now on it is part of the saved state, so the homeserver may forget it.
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
      // The host has not got the message yet: its new form is the first that it sees.
      const kind = event.attachment ? 'attachment' : 'text';
      const p = showLate(c, { ...event, kind } as ClientEvent, { ...waited, isEdit: false });
      c.delivery.track({ seq: waited.seq, p });
      return p;
    },
  };
}
