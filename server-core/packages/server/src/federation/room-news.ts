/** Joins what has happened in a room into one request for all its members on a homeserver. */
import { type Fields, fieldsOf, isFields, listOf } from '@tarvesk/wire';

export interface RoomNews {
  readonly roomId: string;
  /**
   * The part that the room's views in `events` share, such as its picture. Only homeservers of earlier releases send it
   * separately.
   */
  readonly room?: object;
  readonly events: readonly object[];
  /** For each user the events to tell, by their places in `events`. */
  readonly tell: Readonly<Record<string, readonly number[]>>;
}

/**
 * Returns a function that gives an event by its place, with the room's whole view. Only the last view stays in memory:
 * a short request may name thousands of events, each with the room's picture.
 */
export function eventsIn(news: RoomNews | Fields): (number: unknown) => Fields {
  const { room, events } = fieldsOf(news);
  let [last, view]: [unknown, Fields] = [undefined, {}];
  return (number) => {
    const event = fieldsOf(listOf(events)[Number(number)]);
    if (!isFields(event.room)) return event;
    if (number !== last) [last, view] = [number, { ...event, room: { ...fieldsOf(room), ...event.room } }];
    return view;
  };
}
