/** What happened in a room, in one request for all its people on a homeserver. */
import { type Fields, fieldsOf, isFields, listOf } from '@tarvesk/wire';

export interface RoomNews {
  readonly roomId: string;
  /** What the views of the room in `events` have in common: homeservers of earlier releases send it once, such as its picture. */
  readonly room?: object;
  readonly events: readonly object[];
  /** For each user the numbers of his events, in their order. */
  readonly tell: Readonly<Record<string, readonly number[]>>;
}

/**
 * Gives the events by their numbers, each with all that it says. Only the last view is kept: written out, those of a short request
 * could fill the memory.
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
