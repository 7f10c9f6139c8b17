/** Where a device without an open socket fetches what has arrived. */
import { inboxFeed } from '../../messages/inbox-feed.ts';
import type { Services } from '../../services.ts';
import { get, type Route } from '../route.ts';
import { lazily, writeList } from '../streamed-list.ts';
import { rowText } from './history.ts';

export const inboxRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  get('inbox', 'user', (request) => {
    const { userId, query, sinceParam } = request;
    const { messages, ...fields } = inboxFeed(store, userId, {
      since: sinceParam(),
      device: query.get('device'),
      limit: Number(query.get('limit')),
      ack: query.get('ack') === '1',
    });
    return writeList(request, 'messages', lazily(messages, rowText), fields);
  }),
];
