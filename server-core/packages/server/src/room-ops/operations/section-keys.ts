/** The keys of closed sections: wrapped by clients for each reader, in epochs that only grow. */
import { canManage, takesPart } from '../../rooms/index.ts';
import { canReadSec, readersOf, secById, secKeyRoom } from '../../sections/index.ts';
import { change, keys, ok, Refusal, type RoomOpContext, type RoomOps, read, refuse } from '../context.ts';
import { isRenewal } from './key-requests.ts';
import { readGrants, storeGrants } from './room-keys.ts';

const MAX_GRANTS = 2000;
const MAX_MISSING = 5000;

/** The section that the caller names and may read. */
function openSection({ room, me, params }: RoomOpContext) {
  const section = typeof params.id === 'string' ? secById(room, params.id) : null;
  if (!section) throw new Refusal(refuse(404, 'Подпапка не найдена', 'sec-gone'));
  if (!canReadSec(room, section.id, me)) {
    throw new Refusal(refuse(403, 'Нет доступа к подпапке', 'sec-denied'));
  }
  return {
    section,
    epoch: section.keyEpoch ?? 1,
    /** Under which the store holds the section's wrapped keys. */
    keyRoom: secKeyRoom(room.id, section.id),
  };
}

export const sectionKeyOps: RoomOps = ({ store, events, now }) => ({
  'sec-keys': read((context) => {
    const { epoch, keyRoom } = openSection(context);
    return ok({ epoch, keys: store.getChannelKeys(keyRoom, context.me) });
  }),

  'sec-grant': keys((context) => {
    const { room, me, params, after } = context;
    const { section, epoch, keyRoom } = openSection(context);
    const readers = new Set(readersOf(room, section.id));
    // An owner who is about to hand the room over gives the keys to the next one.
    const mayReceive = (user: string) => readers.has(user) || (room.owner === me && takesPart(room, user));
    const grants = readGrants(params.grants, epoch, mayReceive, MAX_GRANTS);
    const receivers = storeGrants(store, keyRoom, grants, context).filter((user) => user !== me);
    const event = { type: 'channel-keys-granted' as const, roomId: room.id, sec: section.id };
    after(() => events.notifyUsers(receivers, event));
    return ok({ ok: true, stored: grants.length });
  }),

  'sec-rotate': change((context) => {
    const { room, me, params, after } = context;
    const { section, epoch } = openSection(context);
    if (!canManage(room, me) && !section.keyStale) {
      return refuse(403, 'Сменить ключ подпапки может владелец или админ');
    }
    // Another client was faster: its key is to be fetched, not a further one issued.
    if (params.expect != null && Number(params.expect) !== epoch)
      return ok({ ok: true, epoch, already: true });
    section.keyEpoch = epoch + 1;
    section.keyStale = false;
    store.saveRoom(room);
    after(() => events.broadcastRoomSettings(room));
    return ok({ ok: true, epoch: section.keyEpoch, ...(isRenewal(section, now()) && { renewed: true }) });
  }),

  'sec-missing': read((context) => {
    const { section, epoch, keyRoom } = openSection(context);
    const holders = new Set(store.channelKeyHolders(keyRoom, epoch));
    const readers = readersOf(context.room, section.id);
    const missing = readers.filter((user) => !holders.has(user)).slice(0, MAX_MISSING);
    return ok({ epoch, total: readers.length, missing, holders: holders.size });
  }),
});
