/** Edits a sent message. There is a new envelope for each device of the recipients. */

import { AppError, errorMessage } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Envelope } from '@tarvesk/wire';
import { userPays } from '../accounts/intake.ts';
import { assertRoutable, isEnvelope } from '../delivery/routing-fields.ts';
import { assertEditable } from '../notices/index.ts';
import type { MessagesNeeds } from './needs.ts';
import { isBarred } from './room-right.ts';

export function createEdit({ store, intake, rooms, notices, now, log }: MessagesNeeds) {
  async function passOn(edit: Envelope): Promise<boolean> {
    try {
      await notices.deliverEdit(edit);
      return true;
    } catch (error) {
      // An envelope that can't be passed on doesn't keep the edit from the other recipients.
      log(`правка: ${errorMessage(error)}`);
      return false;
    }
  }

  return {
    async edit(userId: string, msgId: string, envelopes: unknown): Promise<void> {
      if (!msgId || !Array.isArray(envelopes) || envelopes.length === 0) {
        throw new AppError('нужны msgId и envelopes', { status: 400 });
      }
      if (!envelopes.every(isEnvelope)) throw new AppError('плохой конверт', { status: 400 });
      for (const envelope of envelopes) assertRoutable(envelope);

      const original = store.messageMeta(msgId, userId);
      if (original && original.from !== userId) {
        throw new AppError('Править можно только своё сообщение', { status: 403 });
      }
      const isOwnNote = envelopes.every(({ to }) => to === userId);
      if (original && !isOwnNote) assertEditable(original.at, now());

      intake.records.take(userPays(userId), envelopes);
      const editedAt = now();
      let lost = 0;
      for (const envelope of envelopes) {
        // Each envelope is compared with all copies of the message, so other users have turns in between.
        await turnOf([userId]);
        // A refusal stays silent: the sender must not learn who has blocked him.
        if (isBarred(rooms, envelope, userId)) continue;
        if (!(await passOn({ editedAt, ...envelope, from: userId, msgId, edit: true }))) lost++;
      }
      // The client sends the whole edit again. For recipients who have it already, that changes nothing.
      if (lost > 0) throw new AppError('Правка сохранена не для всех, повторите позже', { status: 503 });
    },
  };
}
