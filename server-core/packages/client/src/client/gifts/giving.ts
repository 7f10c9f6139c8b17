/** Buys a gift for somebody and tells them. */
import { fieldsOf } from '@tarvesk/wire';
import { giftOf } from '../messages/references.ts';
import type { Client } from '../types/client.ts';
import type { GiftInner } from '../types/inner.ts';
import { bankOperations } from '../wallet/operations.ts';
import { balanceIn } from '../wallet/tovels.ts';
import type { GiftMembers } from './types.ts';

const MAX_NOTE = 200;

export function giving(c: Client): Pick<GiftMembers, 'sendGift'> {
  const { pay } = bankOperations(c);

  async function tell(to: string, inner: GiftInner): Promise<string | null> {
    try {
      const { msgId } = await c.messages.sendObject(to, inner, { mustArrive: true });
      await c.sync.copySent(to, inner);
      return msgId;
    } catch {
      // The gift is bought. If an error were thrown, the user would buy it again.
      return null;
    }
  }

  return {
    async sendGift(to, { giftId, msg, anon = false }) {
      const note = String(msg ?? '').slice(0, MAX_NOTE);
      const order = { to, giftId: Number(giftId), msg: note, anon: Boolean(anon) };
      const reply = await pay('/api/gifts/send', order);
      const gift = fieldsOf(reply.gift);
      const msgId = await tell(to, { t: 'gift', ...giftOf({ ...gift, msg: note, anon }) });
      return { ok: true, balance: balanceIn(reply), gift, msgId };
    },
  };
}
