/** Where a device without an open socket fetches what has arrived. */
import { inboxFeed } from '../../messages/inbox-feed.ts';
import type { Services } from '../../services.ts';
import { get, type Route } from '../route.ts';

export const inboxRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  get('inbox', 'user', ({ userId, query, sinceParam }) =>
    inboxFeed(store, userId, {
      since: sinceParam(),
      device: query.get('device'),
      limit: Number(query.get('limit')),
      ack: query.get('ack') === '1',
    }),
  ),
];
