/** What happened in a room, in one request for all its people on a homeserver. */
import { fieldsOf, isFields, listOf } from '@tarvesk/wire';

/** Of views that differ by user: each is written out there by itself, and leaves in a request of its own for an older server. */
export const MAX_VIEWS_BYTES = 8 * 1024 * 1024;

export interface RoomNews {
  readonly roomId: string;
  /** What the views of the room in `events` have in common: its picture would stand there for each reader who sees a list of his own. */
  readonly room?: object;
  readonly events: readonly object[];
  /** For each user the numbers of his events, in their order. */
  readonly tell: Readonly<Record<string, readonly number[]>>;
}

/** The events, each with all that it says. */
export const eventsIn = ({ room, events }: { room?: unknown; events?: unknown }): object[] =>
  listOf(events)
    .map(fieldsOf)
    .map((event) =>
      isFields(event.room) ? { ...event, room: { ...fieldsOf(room), ...event.room } } : event,
    );
