/** What has happened in a room, in one request for all its members on a homeserver. */
import { type Fields, fieldsOf, isFields, listOf } from '@tarvesk/wire';

export interface RoomNews {
  readonly roomId: string;
  /**
   * What the views of the room in `events` have in common, such as its picture. Homeservers of earlier releases send
   * that once.
   */
  readonly room?: object;
  readonly events: readonly object[];
  /** For each user the numbers of the events to tell, in their order. */
  readonly tell: Readonly<Record<string, readonly number[]>>;
}

/**
 * Gives an event by its number, with the room's whole view. Only the last view is kept in memory: a short request may
 * name thousands, each with the room's picture.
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
