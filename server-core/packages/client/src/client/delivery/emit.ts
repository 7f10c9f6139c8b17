/** The only way to the host's callback. Events that the host doesn't take are kept, and given again at the next connect. */
import { errorMessage } from '@tarvesk/basics';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import { judgeRow } from './rows.ts';
import type { Delivery } from './types.ts';
import { placeOf, shownId } from './waiting.ts';

const MESSAGE_KINDS = new Set<string | undefined>([
  'text',
  'attachment',
  'gift',
  'edit',
  'invited',
  'tovels',
]);

/** Whether an event may count as missed. Calls never do: their own field `late` says whether one still rings. */
export const isMessageLike = (event: ClientEvent): boolean =>
  MESSAGE_KINDS.has(event.kind) || (Boolean(event.error) && !event.roomId);

export function emitting(c: Client): Pick<Delivery, 'admit' | 'emit'> {
  let purgedEvents = 0;

  function logPurged(event: ClientEvent): void {
    const dropped = ++purgedEvents;
    if (dropped > 20 && dropped % 100 !== 0) return;
    const { peer } = placeOf(event);
    c._log(
      `[purge] отброшено по метке «чат стёрт»: ${event.kind} ${peer} seq=${event.seq ?? 0} (всего ${dropped})`,
    );
  }

  return {
    admit(event) {
      const isPurged = c.isPurgedEvent(event);
      if (isPurged) logPurged(event);
      else if (event.kind === 'delete' && event.msgId) c.delivery.deleted.add([event.msgId], event);
      else if (event.kind === 'conv-purge' && event.peer) c.delivery.deleted.add(event.msgIds, event);
      return !isPurged && !c.delivery.deleted.brings(event) && !c.rooms.isOutdated(event);
    },

    emit(event, kept) {
      const { unhandled } = c.delivery;
      const fail = (error: unknown): ClientEvent | undefined => {
        c._log(
          `[sync] приложение не обработало событие ${event.kind} ${shownId(event)}: ${errorMessage(error)}`,
        );
        return kept ? undefined : unhandled.keep(event);
      };
      // A fault on one event, here or in the host, must not keep the next ones from coming.
      try {
        c.calls.judge(event);
        if (!c.link.onEvent && !event._ignore) unhandled.keep(event);
        if (!c.link.onEvent || event._ignore || !c.delivery.admit(event)) {
          unhandled.dropAfter(null, kept);
          return null;
        }
        judgeRow(c, event);
        if (isMessageLike(event)) {
          if (c.delivery.isMissed(event.at)) event._catchup = true;
          c.delivery.prolongCatchUp();
        }
        // The client answers this signal itself. The host may answer it as well: both together give one answer.
        if (event.kind === 'rekey' && event.from)
          c.repair.answerRekey(event.from, event.want).catch(() => {});
        // If an earlier form of this message is kept for the next connect, this one is kept too. Otherwise the earlier
        // one would come last, and replace it.
        if (!kept && unhandled.isAbout(event)) kept = unhandled.keep(event);
        const taken = c.link.onEvent(event);
        c.rooms.noteTold(event, taken);
        unhandled.dropAfter(taken, kept);
        if (!(taken instanceof Promise)) return taken;
        const { late } = c.delivery.commits.batch();
        // Storage waits no longer for a host that is slow. The event is kept until the host has taken it.
        return Promise.race([taken, late.promise]).catch((error) => unhandled.dropAfter(taken, fail(error)));
      } catch (error) {
        fail(error);
        return null;
      }
    },
  };
}
