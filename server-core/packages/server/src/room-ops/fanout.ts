/** Who hears of posts, comments and reactions in a room. */
import { joinedAfreshByName } from '@tarvesk/basics';
import type { RealtimeFrame } from '@tarvesk/wire';
import { isSecOff, type RoomRecord } from '../rooms/index.ts';
import { BEFORE_JOURNAL, isForAll, type PostPlace, postReaders } from '../sections/index.ts';
import type { ChannelPost, PostFields } from '../store/index.ts';
import type { RoomOpContext, RoomOpNeeds } from './context.ts';

type Needs = Pick<RoomOpNeeds, 'store' | 'delivered' | 'events'>;

export const createRoomFanout = ({ store, delivered, events }: Needs) => {
  const inPace = joinedAfreshByName<void>();
  /** Whatever is told of a post goes through here. Gives how many heard it on this server. */
  function tellReaders(
    room: RoomRecord,
    post: PostPlace,
    event: RealtimeFrame,
    { except, canBeMuted }: { except?: string | undefined; canBeMuted?: true } = {},
  ): number {
    if (isForAll(room, post)) return events.notifyRoom(room, event, except);
    const readers = postReaders(room, post).filter(
      (user) => user !== except && !(canBeMuted && isSecOff(room, post.sec, user)),
    );
    return events.notifyUsers(room, readers, event);
  }

  function tellEdited(room: RoomRecord, post: ChannelPost, more: { moved?: true } = {}): void {
    tellReaders(room, post, {
      type: 'channel-edit',
      roomId: room.id,
      msgId: post.msgId ?? '',
      post,
      ...more,
    });
  }

  return {
    tellEdited,

    fanoutChannelPost(room: RoomRecord, from: string, post: ChannelPost) {
      const event = { type: 'channel-post', roomId: room.id, post } as const;
      const here = tellReaders(room, post, event, { except: from, canBeMuted: true });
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
      after(() => tellEdited(room, post));
      return post;
    },

    /** `post` is the one that was commented on. */
    fanoutComment(room: RoomRecord, from: string, post: PostPlace, event: RealtimeFrame) {
      const except = event.type === 'channel-comment' ? from : undefined;
      tellReaders(room, post, event, { except, canBeMuted: true });
    },

    /** Of each post once a second: in a live evening they would fill the server's line, and all texts wait behind them. */
    notifyReaction: (room: RoomRecord, msgId: string) =>
      inPace(`${room.id} ${msgId}`, async () => {
        const { counts, paid } = store.reactionSummary(room.id, msgId);
        const post = store.getChannelPost(room.id, msgId)?.post ?? BEFORE_JOURNAL;
        tellReaders(room, post, { type: 'channel-reaction', roomId: room.id, msgId, counts, paid });
        await new Promise((over) => setTimeout(over, 1000).unref());
      }),
  };
};

export type RoomFanout = ReturnType<typeof createRoomFanout>;
