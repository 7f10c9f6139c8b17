/** Routes for comments, sections and the password of a group. Each path serves many operations. */
import { asText, type Fields } from '@tarvesk/wire';
import { get, grouped, post, type Routes, refuse, toReply } from '../route.ts';

/** The operations that `rooms/sec` accepts by their names. `sec-off` has a path of its own. */
const BRANCH_OP = /^(sec-(?!off$)|lock-|channel-move$)/;
const COMMENT_OPS = ['post', 'edit', 'delete', 'counts'];

const UNKNOWN = refuse(400, 'Неизвестная операция');

export const branchRoutes: Routes = ({ rooms }) => {
  const run = async (op: string, userId: string, params: Fields) =>
    params.roomId ? toReply(await rooms.clientRoomOp(op, userId, params)) : UNKNOWN;

  const comments = [
    get('rooms/comments', 'user', async ({ userId, query }) =>
      toReply(await rooms.clientRoomOp('comment-list', userId, Object.fromEntries(query))),
    ),
    ...COMMENT_OPS.map((name) =>
      post(`rooms/comments/${name}`, 'user', async ({ userId, body }) =>
        run(`comment-${name}`, userId, await body()),
      ),
    ),
    // The path itself is listed too, since `*` matches only longer paths.
    ...['rooms/comments', 'rooms/comments/*'].map((path) => post(path, 'user', () => UNKNOWN)),
  ];

  return [
    ...grouped(comments),
    post('rooms/sec', 'user', async ({ userId, body }) => {
      const { op, ...params } = await body();
      const name = asText(op);
      return BRANCH_OP.test(name) ? run(name, userId, params) : UNKNOWN;
    }),
  ];
};
