/** Reactions to posts, free and paid, and which of them the room offers. */

import { turnOf, turnOfAddress } from '@tarvesk/service/shared-loop';
import { asText } from '@tarvesk/wire';
import { payerOf } from '../../delivery/index.ts';
import { ID_MAX, isReaction, maxReactionsOf, type RoomRecord, setRoomReactions } from '../../rooms/index.ts';
import {
  change,
  content,
  fromModel,
  NOT_IN,
  ok,
  type RoomOpContext,
  type RoomOpNeeds,
  type RoomOps,
  read,
  refuse,
} from '../context.ts';
import { payerOfRoom } from '../events.ts';
import { seenPosts } from '../seen-posts.ts';

const NO_POST = refuse(404, 'Публикация не найдена', 'post-gone');

/**
 * Whether the room has this message, as far as this server knows. Groups that encrypt for each member have no journal,
 * and messages from before a group's journal stand in histories only.
 */
function hasPost(
  store: Pick<RoomOpNeeds['store'], 'getChannelPost' | 'isMessageKnown'>,
  room: RoomRecord,
  msgId: string,
) {
  if (room.type === 'group' && !room.gk) return true;
  return (
    store.getChannelPost(room.id, msgId) !== null || (room.type === 'group' && store.isMessageKnown(msgId))
  );
}

const postIdOf = ({ params: { msgId } }: RoomOpContext): string | null =>
  typeof msgId === 'string' && msgId && msgId.length <= ID_MAX ? msgId : null;

export const reactionOps: RoomOps = ({ store, rules, fanout }) => {
  /** Waits for the reader's turn. Users of another homeserver share one, since it could make up any number. */
  function turnOfReader(me: string): Promise<void> {
    const { owner, isPeer } = payerOf(rules, me);
    const [name = me] = owner;
    return isPeer ? turnOfAddress(name) : turnOf(owner);
  }
  const sees = ({ room, me }: RoomOpContext, msgId: string) => seenPosts(store, room, me, [msgId]).length > 0;
  return {
    'channel-reactions': read(async (context) => {
      const { room, me, isPart } = context;
      if (!isPart) return NOT_IN;
      const msgId = postIdOf(context);
      if (!msgId) {
        const payer = payerOfRoom(rules, room);
        const all = await store.reactionsForRoom(room.id, me, { payer, turn: () => turnOfReader(me) });
        const seen = seenPosts(store, room, me, Object.keys(all));
        return ok({ reactions: Object.fromEntries(seen.map((id) => [id, all[id]])) });
      }
      if (!sees(context, msgId)) return NO_POST;
      const reactions = { [msgId]: store.reactionSummary(room.id, msgId, me) };
      return ok({ reactions, ...(!hasPost(store, room, msgId) && { gone: true }) });
    }),

    'channel-react': content((context) => {
      const { room, me, isPart, params, after } = context;
      if (room.reactionsEnabled === false)
        return refuse(403, 'Реакции в этом канале отключены', 'reactions-off');
      if (!isPart) return NOT_IN;
      const { emoji } = params;
      if (!isReaction(emoji)) return refuse(400, 'Нужен emoji');
      const msgId = postIdOf(context);
      if (!msgId) return refuse(400, 'Неверное сообщение');
      if (!hasPost(store, room, msgId) || !sees(context, msgId)) return NO_POST;

      const { counts } = store.reactionSummary(room.id, msgId, me);
      const most = maxReactionsOf(room);
      if (!Object.hasOwn(counts, emoji) && Object.keys(counts).length >= most) {
        return refuse(403, `Достигнут лимит реакций на публикацию (${most})`);
      }
      const summary = store.toggleReaction(room.id, msgId, emoji, me);
      after(() => fanout.notifyReaction(room, msgId));
      return ok(summary);
    }),

    /** Adds a paid reaction, also on a full disk: the client has paid already. It says itself how much. */
    'channel-react-paid': change((context) => {
      const { room, me, isPart, params, after } = context;
      if (!room.paidReactionsEnabled)
        return refuse(403, 'Платные реакции в этом канале отключены', 'reactions-off');
      if (!isPart) return NOT_IN;
      const amount = Math.floor(Number(params.amount));
      if (!Number.isSafeInteger(amount) || amount <= 0) return refuse(400, 'Некорректная сумма');
      const msgId = postIdOf(context);
      if (!msgId) return refuse(400, 'Неверное сообщение');
      if (!hasPost(store, room, msgId) || !sees(context, msgId)) return NO_POST;

      const summary = store.addPaidReaction(room.id, msgId, me, amount, asText(params.id).slice(0, ID_MAX));
      after(() => fanout.notifyReaction(room, msgId));
      return ok(summary);
    }),

    'reactions-settings': change(({ room, me, params, save }) =>
      ok(save(fromModel(403, () => setRoomReactions(room, me, params)))),
    ),
  };
};
