/** Where an author replaces a sent message, with one new envelope for each device of its recipients. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '@tarvesk/platform';
import { asText, type Envelope, isFields } from '@tarvesk/wire';
import { EDIT_WINDOW_MS } from '../../notices/edits.ts';
import type { Services } from '../../services.ts';
import { post, type Route, refuse } from '../route.ts';
import { isBarred } from './room-test.ts';

/** So many envelopes are delivered before other requests get their turn. */
const SLICE = 50;

type Needs = Pick<Services, 'store' | 'rooms' | 'notices' | 'now' | 'log'>;

export const editRoutes = ({ store, rooms, now, log, notices: { deliverEdit } }: Needs): Route[] => {
  const isEnvelope = (value: unknown): value is Envelope => isFields(value);

  async function passOn(edit: Envelope): Promise<void> {
    try {
      await deliverEdit(edit);
    } catch (error) {
      // The other recipients still get theirs.
      log(`правка: ${errorMessage(error)}`);
    }
  }

  return [
    post('edit', 'user', async ({ userId, body }) => {
      const fields = await body();
      const { envelopes } = fields;
      const msgId = asText(fields.msgId);
      if (!msgId || !Array.isArray(envelopes) || envelopes.length === 0) {
        return refuse(400, 'нужны msgId и envelopes');
      }
      if (!envelopes.every(isEnvelope)) return refuse(400, 'плохой конверт');

      const original = store.messageMeta(msgId, userId);
      if (original && original.from !== userId) return refuse(403, 'Править можно только своё сообщение');
      const isOwnNote = envelopes.every(({ to }) => to === userId);
      if (original && !isOwnNote && now() - original.at > EDIT_WINDOW_MS) {
        return refuse(403, 'Окно редактирования (48ч) истекло');
      }

      for (const [index, envelope] of envelopes.entries()) {
        if (index % SLICE === SLICE - 1) await nextTurn();
        // Silent, like every refusal on the recipient's side.
        if (isBarred(rooms, envelope, userId)) continue;
        await passOn({ ...envelope, from: userId, msgId, edit: true });
      }
      return { ok: true, msgId };
    }),
  ];
};
