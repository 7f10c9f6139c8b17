/** Routes that hand one room operation on, and answer with what it answers. */
import type { Fields } from '@tarvesk/wire';
import { assertSettled } from '../../accounts/settled-login.ts';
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

/** Without parameters of its own a row hands on what the client sent. */
const CHANGES: readonly (readonly [path: string, op: string, parameters?: Parameters])[] = [
  ['invite', 'invite'],
  ['join', 'join'],
  [
    'keep',
    'keep',
    ({ off, ...kept }) => ({ ...only('roomId', 'msgId', 'mediaIds')(kept), off: Boolean(off) }),
  ],
  ['sec-off', 'sec-off', ({ roomId, secId, off }) => ({ roomId, secId, off: Boolean(off) })],
  ['pin', 'pin', ({ roomId, msgId, unpin, from = null }) => ({ roomId, msgId, unpin: Boolean(unpin), from })],
  ['leave', 'leave'],
  ['send', 'send'],
  [
    'edit',
    'channel-edit',
    (body) => ({
      ...only('roomId', 'msgId', 'epoch', 'ct', 'nonce', 'editedAt')(body),
      ...(body.sk ? { sk: 1, ...only('sec')(body) } : undefined),
    }),
  ],
  ['retention', 'retention'],
  ['settings', 'settings'],
  ['role', 'role'],
  ['kick', 'kick'],
  ['ban', 'ban'],
  ['removal-undone', 'removal-undone'],
  ['unban', 'unban'],
  ['readonly', 'readonly'],
  ['profile', 'profile'],
  ['channel/grant', 'channel-grant'],
  ['channel/set-secret', 'channel-set-secret'],
  [
    'channel/post',
    'channel-post',
    (body) => ({
      ...only('roomId', 'msgId', 'epoch', 'ct', 'nonce')(body),
      ...(body.sec ? { sec: body.sec, sk: body.sk ? 1 : 0 } : undefined),
    }),
  ],
  ['reactions/settings', 'reactions-settings'],
  ['channel/react', 'channel-react'],
  ['channel/react-paid', 'channel-react-paid'],
  ['channel/request-keys', 'request-keys'],
  ['gk-convert', 'gk-convert'],
  ['channel/rotate', 'channel-rotate'],
];

export const operationRoutes: Routes = (services) => {
  const { rooms } = services;
  const run = async (...operation: globalThis.Parameters<RoomDispatcher['clientRoomOp']>): Promise<Reply> =>
    toReply(await rooms.clientRoomOp(...operation));

  return [
    ...READS.map(([path, op]) =>
      get(`rooms/${path}`, 'user', ({ userId, query }) =>
        run(op, userId, only('roomId', 'msgId')(Object.fromEntries(query))),
      ),
    ),
    ...CHANGES.map(([path, op, parameters = (body) => body]) =>
      post(`rooms/${path}`, 'user', async ({ userId, body }) => run(op, userId, parameters(await body()))),
    ),
    post('rooms/transfer', 'user', async ({ userId, token, body }) => {
      assertSettled(services, userId, token, 'Передача группы или канала');
      return run('transfer', userId, await body());
    }),
    post('rooms/tag', 'user', async ({ userId: me, body }) => {
      const { roomId, userId, tag } = await body();
      return run('tag', me, { roomId, userId: userId || me, tag });
    }),
  ];
};
