/** Sends an envelope for a user. */
import { AppError, errorMessage } from '@tarvesk/basics';
import type { Envelope, Fields } from '@tarvesk/wire';
import { userPays } from '../accounts/intake.ts';
import type { DeliveryResult } from '../delivery/index.ts';
import { assertRoutable } from '../delivery/routing-fields.ts';
import type { MessagesNeeds } from './needs.ts';
import { isBarred, NOT_IN_ROOM } from './room-right.ts';

export function createSend({ intake, rooms, rules, delivery, log }: MessagesNeeds) {
  const isAddressed = (fields: Fields): fields is Envelope =>
    typeof fields.to === 'string' && Boolean(rules.domainOf(fields.to));

  function notDelivered(error: unknown): DeliveryResult {
    log(`доставка: ${errorMessage(error)}`);
    return { delivered: false };
  }

  return {
    /** Returns the envelope as it was sent, with its real sender. */
    async send(userId: string, fields: Fields): Promise<{ envelope: Envelope; result: DeliveryResult }> {
      if (!isAddressed(fields)) throw new AppError('Неверный получатель', { status: 400 });
      fields.from = userId;
      assertRoutable(fields);
      if (isBarred(rooms, fields, userId))
        throw new AppError(NOT_IN_ROOM, { status: 403, code: 'not-member' });
      intake.records.assertRoom(userPays(userId));
      return { envelope: fields, result: await delivery.deliver(fields, true).catch(notDelivered) };
    },
  };
}
