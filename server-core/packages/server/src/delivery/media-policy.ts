/** Which kinds of files a user accepts in a direct chat. */

import { MEDIA_KINDS, type Store } from '../store/index.ts';
import { includes } from './local.ts';

export const createMediaPolicy = (store: Pick<Store, 'getPrivacy'>) =>
  function mediaPolicyFor(userId: string, sender: string | null): Record<string, boolean> {
    const { mediaDeny, mediaAllow } = store.getPrivacy(userId) ?? {};
    const isExempt = sender !== null && includes(mediaAllow, sender);
    return Object.fromEntries(MEDIA_KINDS.map((kind) => [kind, isExempt || !mediaDeny?.[kind]]));
  };
