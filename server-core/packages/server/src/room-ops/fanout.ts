/** Tells a room's readers of posts, comments and reactions. */
import { joinedAfreshByName } from '@tarvesk/basics';
import type { RealtimeFrame } from '@tarvesk/wire';
import { isSecOff, type RoomRecord } from '../rooms/index.ts';
import { BEFORE_JOURNAL, isForAll, type PostPlace, postReaders } from '../sections/index.ts';
import type { ChannelPost, PostFields } from '../store/index.ts';
import type { RoomOpContext, RoomOpNeeds } from './context.ts';

type Needs = Pick<RoomOpNeeds, 'store' | 'delivered' | 'events'>;

export const createRoomFanout = ({ store, delivered, events }: Needs) => {
  const inPace = joinedAfreshByName<void>();
  /** Tells those who may see the post. Gives how many of them live here. */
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

    /** Changes the stored post and tells its readers. Null when there is no such post. */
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

    /** Tells the readers of `post` about a comment on it. */
    fanoutComment(room: RoomRecord, from: string, post: PostPlace, event: RealtimeFrame) {
      const except = event.type === 'channel-comment' ? from : undefined;
      tellReaders(room, post, event, { except, canBeMuted: true });
    },

    /** Tells of a post's reactions, at most once a second. On a lively evening they would hold up all texts. */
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
