/** Who hears of posts, comments and reactions in a room. */
import type { RealtimeFrame } from '@tarvesk/wire';
import type { DeliveredCounter } from '../delivery/index.ts';
import { isSecOff, participantsOf, type RoomRecord } from '../rooms/index.ts';
import { readersOf } from '../sections/index.ts';
import type { ChannelPost, PostFields, Store } from '../store/index.ts';
import type { RoomOpContext } from './context.ts';
import type { RoomEvents } from './events.ts';

type Section = string | null | undefined;

interface FanoutNeeds {
  store: Pick<Store, 'editChannelPost' | 'reactionSummary'>;
  delivered: Pick<DeliveredCounter, 'bumpDelivered'>;
  events: Pick<RoomEvents, 'notifyUsers' | 'notifyRoom'>;
}

const readersAmong = (room: RoomRecord, users: readonly string[], sec: Section): readonly string[] => {
  if (!sec) return users;
  const readers = new Set(readersOf(room, sec));
  return users.filter((user) => readers.has(user));
};

const listenersAmong = (room: RoomRecord, users: readonly string[], sec: Section): readonly string[] =>
  sec ? readersAmong(room, users, sec).filter((user) => !isSecOff(room, sec, user)) : users;

export const createRoomFanout = ({ store, delivered, events }: FanoutNeeds) => ({
  fanoutChannelPost(room: RoomRecord, from: string, post: ChannelPost) {
    const event = { type: 'channel-post', roomId: room.id, post } as const;
    const inSection = () =>
      listenersAmong(room, participantsOf(room), post.sec).filter((user) => user !== from);
    const here = post.sec ? events.notifyUsers(inSection(), event) : events.notifyRoom(room, event, from);
    if (here) delivered.bumpDelivered(here);
  },

  /** Lays the fields over the stored post and tells its readers after the change; null when no live post has that id. */
  editChannelPost(
    { room, me, after }: Pick<RoomOpContext, 'room' | 'me' | 'after'>,
    msgId: string,
    fields: PostFields,
  ): ChannelPost | null {
    const edited = store.editChannelPost(room.id, msgId, { ...fields, msgId, from: me });
    if (!edited) return null;
    const { post } = edited;
    after(() =>
      events.notifyUsers(readersAmong(room, participantsOf(room), post.sec), {
        type: 'channel-edit',
        roomId: room.id,
        msgId,
        post,
      }),
    );
    return post;
  },

  /** `sec` is the section of the commented post; none for the main chat. */
  fanoutComment(room: RoomRecord, from: string, sec: Section, event: RealtimeFrame) {
    const everybody = [...new Set([...participantsOf(room), ...(room.moderators ?? [])])];
    const listeners = listenersAmong(room, everybody, sec);
    const isNew = event.type === 'channel-comment';
    events.notifyUsers(isNew ? listeners.filter((user) => user !== from) : listeners, event);
  },

  notifyReaction(room: RoomRecord, msgId: string) {
    const { counts, paid } = store.reactionSummary(room.id, msgId);
    events.notifyRoom(room, {
      type: 'channel-reaction',
      roomId: room.id,
      msgId,
      counts,
      paid,
    });
  },
});

export type RoomFanout = ReturnType<typeof createRoomFanout>;
