/** The gift shop, and the gifts that users have. */

import { errorMessage } from '@tarvesk/basics';
import { listOf, withQuery } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { bankOperations } from '../wallet/operations.ts';
import type { GiftMembers } from './types.ts';

export function giftLists(c: Client) {
  const { order, pay } = bankOperations(c);

  return {
    giftCatalog: async () => (await c.bank.fetch('/api/gifts/catalog')).json(),
    giftsOf: async (userId) =>
      listOf((await (await c.bank.fetch(withQuery('/api/gifts/of', { userId }))).json())?.gifts),
    myGifts: () => order('/api/gifts/mine'),

    async giftsSent() {
      try {
        return listOf((await order('/api/gifts/sent')).gifts);
      } catch (error) {
        // An older wallet service doesn't know the question.
        if (/404|не найден|not found/i.test(errorMessage(error))) return [];
        throw error;
      }
    },

    convertGift: (id) => pay('/api/gifts/convert', { id: Number(id) }),
    hideGift: (id, hidden) => order('/api/gifts/hide', { id: Number(id), hidden: Boolean(hidden) }),
  } satisfies Partial<GiftMembers>;
}
