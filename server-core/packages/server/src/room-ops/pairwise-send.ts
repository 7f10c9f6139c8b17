/** One message into a group that encrypts for each member: every recipient device gets an envelope of its own. */

import { tryEach } from '@tarvesk/basics';
import { type Envelope, isFields } from '@tarvesk/wire';
import { assertRoutable } from '../delivery/routing-fields.ts';
import { postRefusal } from '../rooms/index.ts';
import { ok, type RoomOperation, type RoomOpNeeds, read, refuse } from './context.ts';

const MAX_REDELIVERED = 10;
const AT_ONCE = 100;

/** One lost message sent again to one participant, whose devices asked for it. */
function isRedelivery(envelopes: readonly unknown[]): boolean {
  const [first] = envelopes;
  return (
    isFields(first) &&
    envelopes.length <= MAX_REDELIVERED &&
    envelopes.every(
      (one) =>
        isFields(one) &&
        Boolean(one.redeliver && one.msgId) &&
        one.to === first.to &&
        one.msgId === first.msgId,
    )
  );
}

export const pairwiseSend = ({
  delivery,
  slowMode,
}: Pick<RoomOpNeeds, 'delivery' | 'slowMode'>): Record<string, RoomOperation> => ({
  send: read(async (context) => {
    const { room, me, params } = context;
    const barred = postRefusal(room, me);
    if (barred) return refuse(403, barred.text, barred.code);
    const envelopes: readonly unknown[] = Array.isArray(params.envelopes) ? params.envelopes : [];
    const slowed = isRedelivery(envelopes) ? null : slowMode.refusal(context, 'send');
    if (slowed) return slowed;

    const participants = new Set([...room.members, ...room.admins, room.owner, me]);
    const isForParticipant = (value: unknown): value is Envelope =>
      isFields(value) && typeof value.to === 'string' && participants.has(value.to);
    const addressed = envelopes.filter(isForParticipant);
    addressed.forEach(assertRoutable);
    // Only what is stored, handed over or safely waiting may be called sent.
    await tryEach(addressed, AT_ONCE, async (envelope) => {
      const type = envelope.type || 'room-message';
      const sent = await delivery.deliver({ ...envelope, type, from: me, roomId: room.id });
      if (!sent.delivered && !sent.queued && !sent.gone) throw new Error('Сообщение сохранено не для всех');
    });
    return ok({ ok: true, fanout: addressed.length });
  }),
});
