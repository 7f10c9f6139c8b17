/** Routes for a user's rooms and chats, for what is new in them, and for the search of public rooms. */
import { get, post, type Routes, toReply } from '../route.ts';
import { lazily, writeList } from '../streamed-list.ts';

export const catalogueRoutes: Routes = ({ rooms, store }) => [
  post('rooms/create', 'user', async ({ userId, body }) => rooms.createRoom(userId, await body())),
  get('rooms', 'user', (request) =>
    writeList(
      request,
      'rooms',
      lazily(rooms.roomsOf(request.userId), (room) => JSON.stringify(room)),
    ),
  ),
  post('rooms/channel/heads', 'user', async ({ userId, body }) => {
    const marks = await rooms.roomMarks(userId, await body());
    const heads = Object.entries(marks.rooms).map(([id, [head]]) => [id, head]);
    return { ...marks, heads: Object.fromEntries(heads) };
  }),
  get('chats', 'user', async ({ userId }) => ({ chats: await store.dmPeers(userId) })),
  get('groups/search', 'user', async ({ query }) => toReply(await rooms.searchRooms(query.get('q') ?? ''))),
];
