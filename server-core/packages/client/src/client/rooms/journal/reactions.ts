/** Reactions on posts. Each reply has the post's reactions after the change. */
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, mayPassLater } from '@tarvesk/wire';
import { canReadSec } from '../../../room-rights/index.ts';
import { sleep } from '../../../util/timers.ts';
import { codeOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import type { RoomView } from '../room-view.ts';

const RECORD_TRIES = 3;
const RETRY_MS = 1000;

export interface ReactionMembers {
  /** Sets the own reaction, or takes it back. */
  reactChannel(roomId: string, msgId: string, emoji: string): Promise<Fields>;
  /** Pays the author. The code "paid-not-recorded" says that the money has moved and the post does not show it. */
  reactPaidChannel(roomId: string, msgId: string, amount: number, author?: string | null): Promise<Fields>;
  channelReactions(roomId: string): Promise<Fields>;
  setRoomReactions(roomId: string, options: Fields): Promise<RoomView>;
}

export function journalReactions(c: Client): ReactionMembers {
  /** Raises an error if the room would refuse the paid reaction, before the money moves. */
  async function assertPaidAllowed(roomId: string, msgId: string): Promise<void> {
    const room = await c.getRoom(roomId);
    if (!room.paidReactionsEnabled)
      throw new AppError('Платные реакции в этом канале отключены', { code: 'reactions-off' });
    if (!canReadSec(room, null, c.userId)) throw new AppError('Вы не участник', { code: 'not-member' });
    // The user may still see a post that its author has deleted.
    const { gone } = await c.rooms.get('channel/reactions', { roomId, msgId });
    if (gone) throw new AppError('Публикация удалена', { code: 'post-gone' });
  }

  async function record(body: Fields): Promise<Fields> {
    for (let tries = 1; ; tries++) {
      try {
        return await c.rooms.post('channel/react-paid', body);
      } catch (error) {
        // After a time-out the payment may have been recorded, and an older homeserver would count it twice.
        if (!mayPassLater(error) || codeOf(error) === 'timeout' || tries === RECORD_TRIES) throw error;
        await sleep(RETRY_MS);
      }
    }
  }

  return {
    reactChannel: (roomId, msgId, emoji) => c.rooms.post('channel/react', { roomId, msgId, emoji }),

    async reactPaidChannel(roomId, msgId, paid, author) {
      const amount = Math.floor(Number(paid));
      if (!(amount > 0)) throw new AppError('Некорректная сумма', { code: 'bad-request' });
      const body = { roomId, msgId, id: randomHex(8), amount };
      if (!author || author === c.userId) return c.rooms.post('channel/react-paid', body);

      await assertPaidAllowed(roomId, msgId);
      await c.sendTovels(author, amount);
      return record(body).catch(() => {
        throw new AppError('Перевод выполнен, но реакция не записана. Не платите повторно', {
          code: 'paid-not-recorded',
        });
      });
    },

    async channelReactions(roomId) {
      return fieldsOf((await c.rooms.get('channel/reactions', { roomId })).reactions);
    },

    setRoomReactions: (roomId, options) => c.rooms.change('reactions/settings', { roomId, ...options }),
  };
}
