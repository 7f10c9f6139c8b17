/** Who hears of posts, comments and reactions in a room. */
import type { RealtimeFrame } from '@tarvesk/wire';
import type { RoomRecord } from '../rooms/index.ts';
import type { ChannelPost, PostFields } from '../store/index.ts';
import type { RoomOpContext } from './context.ts';

export interface RoomFanout {
  fanoutChannelPost(room: RoomRecord, from: string, post: ChannelPost): void;
  /** Lays the fields over the stored post and tells its readers after the change; null when no live post has that id. */
  editChannelPost(
    context: Pick<RoomOpContext, 'room' | 'me' | 'after'>,
    msgId: string,
    fields: PostFields,
  ): ChannelPost | null;
  /** `sec` is the section of the commented post; none for the main chat. */
  fanoutComment(room: RoomRecord, from: string, sec: string | null | undefined, event: RealtimeFrame): void;
  notifyReaction(room: RoomRecord, msgId: string): void;
}
