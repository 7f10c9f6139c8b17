/** Comments on posts, and the sections and password lock of a room: a few paths for many operations. */
import { asText, type Fields } from '@tarvesk/wire';
import { get, grouped, post, type Routes, refuse } from '../route.ts';
import { toReply } from './operations.ts';

const SECTION_OPS: ReadonlySet<string> = new Set([
  'sec-create',
  'sec-update',
  'sec-delete',
  'sec-delete-all',
  'sec-keys',
  'sec-grant',
  'sec-rotate',
  'sec-missing',
  'channel-move',
  'lock-req',
  'lock-reset',
  'lock-req-dismiss',
]);
const COMMENT_OPS = ['post', 'edit', 'delete', 'counts'];

const UNKNOWN = refuse(400, 'Неизвестная операция');

export const branchRoutes: Routes = ({ rooms }) => {
  const run = async (op: string, userId: string, params: Fields) =>
    params.roomId ? toReply(await rooms.clientRoomOp(op, userId, params)) : UNKNOWN;

  const comments = [
    get('rooms/comments', 'user', async ({ userId, query }) => {
      const params = {
        roomId: query.get('roomId'),
        thread: query.get('thread') ?? '',
        ...(query.has('msgId') && { msgId: query.get('msgId') }),
        ...(query.has('after') && { after: query.get('after') }),
        before: query.get('before') || 0,
        limit: query.get('limit') || 100,
      };
      return toReply(await rooms.clientRoomOp('comment-list', userId, params));
    }),
    ...COMMENT_OPS.map((name) =>
      post(`rooms/comments/${name}`, 'user', async ({ userId, body }) =>
        run(`comment-${name}`, userId, await body()),
      ),
    ),
    // A path of its own and what lies under it are looked up apart.
    ...['rooms/comments', 'rooms/comments/*'].map((path) => post(path, 'user', () => UNKNOWN)),
  ];

  return [
    ...grouped(comments),
    post('rooms/sec', 'user', async ({ userId, body }) => {
      const { op, ...params } = await body();
      const name = asText(op);
      return SECTION_OPS.has(name) ? run(name, userId, params) : UNKNOWN;
    }),
  ];
};
