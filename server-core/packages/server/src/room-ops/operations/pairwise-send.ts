/** Sends one message to a group that encrypts for each member: the client brings an envelope for each. */
import { tryEach } from '@tarvesk/basics';
import { asText, type Envelope, fieldsOf, isFields } from '@tarvesk/wire';
import { assertRoutable } from '../../delivery/routing-fields.ts';
import { ok, type RoomOps, read, refuse } from '../context.ts';
import { isPost, whyBarred } from '../judgement.ts';
import { wasDeleted } from './journal-delete.ts';

const MAX_REDELIVERED = 10;
const AT_ONCE = 100;

/** The id of the message that all envelopes carry. Empty when they carry several messages. */
function messageIn(envelopes: readonly unknown[]): string {
  const [msgId = '', ...others] = new Set(envelopes.map((one) => asText(fieldsOf(one).msgId)));
  return others.length === 0 ? msgId : '';
}

/** Whether the envelopes bring one participant a message again that he has lost. */
function isRedelivery(envelopes: readonly unknown[]): boolean {
  const { to } = fieldsOf(envelopes[0]);
  return (
    messageIn(envelopes) !== '' &&
    envelopes.length <= MAX_REDELIVERED &&
    envelopes.map(fieldsOf).every((one) => Boolean(one.redeliver) && one.to === to)
  );
}

export const pairwiseSend: RoomOps = (needs) => ({
  send: read(async (context) => {
    const { store, delivery, slowMode } = needs;
    const { room, me, params } = context;
    const envelopes: readonly unknown[] = Array.isArray(params.envelopes) ? params.envelopes : [];
    const msgId = messageIn(envelopes);
    const isRepeat = isRedelivery(envelopes);
    // Somebody who has left the group may still repeat a message for a member who has lost it.
    const [to, brought] = [asText(fieldsOf(envelopes[0]).to), isRepeat ? msgId : ''];
    const barred = whyBarred(store, room, { from: me, to, msgId: brought });
    if (barred) return refuse(403, barred.text, barred.code);
    if (wasDeleted(needs, context, msgId)) return ok({ ok: true, fanout: 0 });
    const participants = new Set([...room.members, ...room.admins, room.owner, me]);
    const isForParticipant = (value: unknown): value is Envelope =>
      isFields(value) &&
      typeof value.to === 'string' &&
      participants.has(value.to) &&
      !isPost(store, room, asText(value.msgId));
    const addressed = envelopes.filter(isForParticipant);
    for (const envelope of addressed) assertRoutable(envelope);
    if (!isRepeat) slowMode.assertTurn(context, 'send', msgId);
    // The message counts as sent once each envelope is stored here, handed over, or written into the outbox.
    await tryEach(addressed, AT_ONCE, async (envelope) => {
      const type = envelope.type || 'room-message';
      const sent = await delivery.deliver({ ...envelope, type, from: me, roomId: room.id });
      if (!sent.delivered && !sent.queued && !sent.gone) throw new Error('Сообщение сохранено не для всех');
    });
    return ok({ ok: true, fanout: addressed.length });
  }),
});
