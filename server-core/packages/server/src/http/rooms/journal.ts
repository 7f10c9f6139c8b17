/** Where a device reads a room's journal, and learns which of its rooms have something new. */
import type { Fields } from '@tarvesk/wire';
import { get, post, type Routes } from '../route.ts';
import { toReply } from './operations.ts';

function historyParameters(query: URLSearchParams): Fields {
  const text = (name: string) => query.get(name) || '0';
  const given = (name: string): Fields => (query.has(name) ? { [name]: text(name) } : {});
  const byNumber = (): Fields => ({
    r: 1,
    ...(query.get('ids') && { ids: 1, sinceAt: text('sinceAt'), ...given('changedSince') }),
    ...(query.has('afterR') ? given('afterR') : { beforeR: text('beforeR') }),
  });
  return {
    roomId: query.get('roomId'),
    since: text('since'),
    limit: text('limit'),
    ...given('before'),
    ...given('msgId'),
    ...(query.get('r') && byNumber()),
  };
}

export const journalRoutes: Routes = ({ rooms }) => [
  post('rooms/channel/heads', 'user', async ({ userId, body }) => {
    const marks = await rooms.roomMarks(userId, await body());
    const heads = Object.entries(marks.rooms).map(([id, [head]]) => [id, head]);
    return { ...marks, heads: Object.fromEntries(heads) };
  }),
  get('rooms/channel/history', 'user', async ({ userId, query }) =>
    toReply(await rooms.clientRoomOp('channel-history', userId, historyParameters(query))),
  ),
];
