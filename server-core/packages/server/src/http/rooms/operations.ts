/** Routes that hand one room operation on, and answer with what it answers. */
import type { Fields } from '@tarvesk/wire';
import type { RoomDispatcher, RoomOpResult } from '../../room-ops/index.ts';
import { get, post, Reply, type Routes } from '../route.ts';

export const toReply = ({ status, data }: RoomOpResult): Reply => new Reply(status, data);

type Parameters = (input: Fields) => Fields;

/** Only what the client sent: some operations tell an absent field from an empty one. */
export const only =
  (...names: readonly string[]): Parameters =>
  (input) =>
    Object.fromEntries(names.flatMap((name) => (Object.hasOwn(input, name) ? [[name, input[name]]] : [])));

/** The path under "rooms/", the operation, and its parameters. */
const READS: readonly (readonly [path: string, op: string])[] = [
  ['get', 'get'],
  ['channel/keys', 'channel-keys'],
  ['channel/secret', 'channel-secret'],
  ['channel/reactions', 'channel-reactions'],
  ['gk-missing', 'gk-missing'],
];

const CHANGES: readonly (readonly [path: string, op: string, parameters: Parameters])[] = [
  ['invite', 'invite', only('roomId', 'userId')],
  ['join', 'join', only('roomId')],
  [
    'keep',
    'keep',
    ({ off, ...kept }) => ({ ...only('roomId', 'msgId', 'mediaIds')(kept), off: Boolean(off) }),
  ],
  ['sec-off', 'sec-off', ({ roomId, secId, off }) => ({ roomId, secId, off: Boolean(off) })],
  ['pin', 'pin', ({ roomId, msgId, unpin, from = null }) => ({ roomId, msgId, unpin: Boolean(unpin), from })],
  ['leave', 'leave', only('roomId')],
  ['send', 'send', only('roomId', 'envelopes')],
  [
    'edit',
    'channel-edit',
    (body) => ({
      ...only('roomId', 'msgId', 'epoch', 'ct', 'nonce', 'editedAt')(body),
      ...(body.sk ? { sk: 1, ...only('sec')(body) } : undefined),
    }),
  ],
  ['retention', 'retention', only('roomId', 'retention')],
  ['settings', 'settings', only('roomId', 'settings')],
  ['role', 'role', only('roomId', 'userId', 'role')],
  ['transfer', 'transfer', only('roomId', 'newOwner')],
  ['kick', 'kick', only('roomId', 'userId')],
  ['ban', 'ban', only('roomId', 'userId')],
  ['removal-undone', 'removal-undone', only('roomId', 'userId', 'at')],
  ['unban', 'unban', only('roomId', 'userId')],
  ['readonly', 'readonly', only('roomId', 'readOnly')],
  ['channel/grant', 'channel-grant', only('roomId', 'grants')],
  ['channel/set-secret', 'channel-set-secret', only('roomId', 'secrets')],
  [
    'channel/post',
    'channel-post',
    (body) => ({
      ...only('roomId', 'msgId', 'epoch', 'ct', 'nonce')(body),
      ...(body.sec ? { sec: body.sec, sk: body.sk ? 1 : 0 } : undefined),
    }),
  ],
  [
    'reactions/settings',
    'reactions-settings',
    only('roomId', 'reactionsEnabled', 'paidReactionsEnabled', 'reactionEmojis', 'maxReactions'),
  ],
  ['channel/react', 'channel-react', only('roomId', 'msgId', 'emoji')],
  ['channel/react-paid', 'channel-react-paid', only('roomId', 'msgId', 'id', 'amount')],
  ['channel/request-keys', 'request-keys', only('roomId', 'renewed')],
  ['gk-convert', 'gk-convert', only('roomId')],
  ['channel/rotate', 'channel-rotate', only('roomId', 'expect')],
];

export const operationRoutes: Routes = ({ rooms }) => {
  const run = async (...operation: globalThis.Parameters<RoomDispatcher['clientRoomOp']>): Promise<Reply> =>
    toReply(await rooms.clientRoomOp(...operation));

  return [
    ...READS.map(([path, op]) =>
      get(`rooms/${path}`, 'user', ({ userId, query }) =>
        run(op, userId, only('roomId', 'msgId')(Object.fromEntries(query))),
      ),
    ),
    ...CHANGES.map(([path, op, parameters]) =>
      post(`rooms/${path}`, 'user', async ({ userId, body }) => run(op, userId, parameters(await body()))),
    ),
    post('rooms/tag', 'user', async ({ userId: me, body }) => {
      const { roomId, userId, tag } = await body();
      return run('tag', me, { roomId, userId: userId || me, tag });
    }),
  ];
};
