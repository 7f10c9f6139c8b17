/** Pins, keep marks, and the sections that a user muted for himself. */

import { keepMessage, pinMessage, type RoomRecord, setSecOff } from '../../rooms/index.ts';
import {
  change,
  fromModel,
  NOT_IN,
  ok,
  type RoomOpContext,
  type RoomOperation,
  type RoomOps,
} from '../context.ts';

export const markOps: RoomOps = ({ store, now }) => {
  const marking = (apply: (context: RoomOpContext) => RoomRecord): RoomOperation =>
    change((context) => ok(context.save(fromModel(403, () => apply(context)))));

  return {
    pin: marking(({ room, me, params: { msgId, unpin, from } }) =>
      pinMessage(room, me, msgId, { unpin, from, now: now() }),
    ),
    keep: marking(({ room, me, params: { msgId, off, mediaIds } }) =>
      keepMessage(room, me, msgId, { off, mediaIds, now: now() }),
    ),
    'sec-off': change(({ room, me, isPart, params }) => {
      if (!isPart) return NOT_IN;
      const secOff = fromModel(400, () => setSecOff(room, me, params.secId, params.off));
      store.saveRoom(room);
      return ok({ ok: true, secOff });
    }),
  };
};
