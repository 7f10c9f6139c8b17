/** Buys a gift for somebody and tells them. */
import { cutOr, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { giftAnimOk } from '../messages/references.ts';
import type { Client } from '../types/client.ts';
import type { GiftInner } from '../types/inner.ts';
import { bankOperations } from '../wallet/operations.ts';
import { noteBalance } from '../wallet/tovels.ts';
import type { GiftMembers } from './types.ts';

const MAX_NOTE = 200;
const MAX_NAME = 64;

/** Peers read the fields in this order. */
const giftInner = (gift: Fields, msg: string, anon: boolean): GiftInner => ({
  t: 'gift',
  emoji: gift.emoji,
  name: gift.name,
  price: gift.price,
  msg,
  anon,
  ...(gift.nameEn ? { nameEn: cutOr(gift.nameEn, MAX_NAME, '') } : {}),
  ...(giftAnimOk(gift.anim) && { anim: { h: gift.anim.h, t: gift.anim.t } }),
});

export function giving(c: Client): Pick<GiftMembers, 'sendGift'> {
  const { pay } = bankOperations(c);

  async function tell(to: string, inner: GiftInner): Promise<string | null> {
    try {
      const { msgId } = await c.messages.sendObject(to, inner, 'message', { mustArrive: true });
      await c.sync.copySent(to, inner);
      return msgId;
    } catch {
      // The purchase stands: a failure here would have the user pay again.
      return null;
    }
  }

  return {
    async sendGift(to, { giftId, msg, anon = false }) {
      const note = String(msg ?? '').slice(0, MAX_NOTE);
      const isAnonymous = Boolean(anon);
      const order = { to, giftId: Number(giftId), msg: note, anon: isAnonymous };
      const reply = await pay('/api/gifts/send', order);
      const gift = isFields(reply.gift) ? reply.gift : fieldsOf(null);
      const msgId = await tell(to, giftInner(gift, note, isAnonymous));
      return { ok: true, balance: noteBalance(c, reply), gift, msgId };
    },
  };
}
