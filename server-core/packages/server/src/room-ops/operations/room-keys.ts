/** The keys of channels and shared-key groups: wrapped for each participant, in epochs. */
import { asText, isFields, isUserId } from '@tarvesk/wire';
import {
  canManage,
  isBanned,
  participantsOf,
  type RoomRecord,
  takesPart,
  viewFor,
} from '../../rooms/index.ts';
import type { Store } from '../../store/index.ts';
import { change, keys, ok, type RoomOpContext, type RoomOps, read, refuse } from '../context.ts';
import { isRenewal } from './key-requests.ts';

const MAX_GRANTS = 1000;
const MAX_MISSING = 5000;
const MAX_WRAPPED = 16 * 1024;
const MAX_KEY_HEX = 1024;

const NOT_IN = refuse(403, 'Вы не участник', 'not-member');
const isPublicChannel = ({ type, privacy }: RoomRecord): boolean =>
  type === 'channel' && privacy === 'public';

/** Epochs open one by one. Keys of made-up ones would only swell what their receivers have to fetch. */
const isOpened = (epoch: string, current: number): boolean =>
  /^[1-9]\d{0,14}$/.test(epoch) && Number(epoch) <= current;

interface AcceptedGrant {
  readonly userId: string;
  readonly epoch: string;
  readonly wrapped: string;
}

/** The grants that can be used; the rest is passed over, as one bad entry must not hold up the others. */
export function readGrants(
  grants: unknown,
  currentEpoch: number,
  mayReceive: (userId: string) => boolean,
  max = MAX_GRANTS,
): AcceptedGrant[] {
  const list: readonly unknown[] = Array.isArray(grants) ? grants.slice(0, max) : [];
  return list.flatMap((grant) => {
    if (!isFields(grant)) return [];
    const { userId, wrapped } = grant;
    const epoch = asText(grant.epoch);
    const isUsable =
      isUserId(userId) &&
      typeof wrapped === 'string' &&
      wrapped !== '' &&
      wrapped.length <= MAX_WRAPPED &&
      isOpened(epoch, currentEpoch);
    return isUsable && mayReceive(userId) ? { userId, epoch, wrapped } : [];
  });
}

/**
 * Stores the grants under the key room and gives who got one, each once. Only managers and the user himself replace a key
 * that is there: any participant could otherwise put a useless one in its place.
 */
export function storeGrants(
  store: Pick<Store, 'grantChannelKeys'>,
  keyRoom: string,
  grants: readonly AcceptedGrant[],
  { room, me }: Pick<RoomOpContext, 'room' | 'me'>,
): string[] {
  for (const { userId, epoch, wrapped } of grants) {
    const mayReplace = userId === me || canManage(room, me);
    store.grantChannelKeys(keyRoom, userId, [{ epoch, wrapped }], { by: me, mayReplace });
  }
  return [...new Set(grants.map(({ userId }) => userId))];
}

/** In a shared-key group every participant helps; elsewhere owner and admins hand out keys. */
const mayGrant = ({ room, me, isPart }: RoomOpContext): boolean =>
  canManage(room, me) || (Boolean(room.gk) && isPart);

export const roomKeys: RoomOps = ({ store, events, now }) => ({
  'channel-keys': read(({ room, me, isPart }) =>
    isPart ? ok({ keys: store.getChannelKeys(room.id, me) }) : NOT_IN,
  ),

  'channel-secret': read(({ room, isPart }) => {
    if (!isPart) return NOT_IN;
    return ok({ secrets: isPublicChannel(room) ? store.getChannelSecrets(room.id) : {} });
  }),

  'channel-set-secret': keys(({ room, me, params }) => {
    if (!canManage(room, me)) return refuse(403, 'Управлять ключом канала может владелец или админ');
    if (!isPublicChannel(room)) return ok({ ok: true, stored: false, reason: 'private' });
    const secrets = isFields(params.secrets) ? Object.entries(params.secrets).slice(0, MAX_GRANTS) : [];
    for (const [epoch, value] of secrets) {
      const keyHex = asText(value);
      const isUsable = keyHex !== '' && keyHex.length <= MAX_KEY_HEX && isOpened(epoch, room.keyEpoch || 1);
      if (isUsable) store.setChannelSecret(room.id, epoch, keyHex);
    }
    return ok({ ok: true, stored: true });
  }),

  'channel-grant': keys((context) => {
    const { room, me, params, after } = context;
    if (!mayGrant(context)) return refuse(403, 'Раздавать ключи канала может владелец или админ');
    const mayReceive = (userId: string) => canManage(room, me) || takesPart(room, userId);
    const grants = readGrants(params.grants, room.keyEpoch || 1, mayReceive);
    const receivers = storeGrants(store, room.id, grants, context).filter((user) => user !== me);
    after(() => events.notifyUsers(receivers, { type: 'channel-keys-granted', roomId: room.id }));
    return ok({ ok: true, stored: grants.length });
  }),

  'channel-rotate': change((context) => {
    const { room, me, isPart, params } = context;
    const epoch = room.keyEpoch || 1;
    const isHelper = Boolean(room.gk) && isPart && !canManage(room, me);
    // Two participants saw the stale key at once: the second uses the epoch that the first has opened.
    if (isHelper && params.expect != null && Number(params.expect) !== epoch) {
      return ok({ ok: true, epoch, already: true });
    }
    if (!canManage(room, me) && !(isHelper && room.keyStale)) {
      return refuse(403, 'Ротация ключа — владелец или админ');
    }
    store.saveRoom({ ...room, keyEpoch: epoch + 1, keyStale: false });
    return ok({ ok: true, epoch: epoch + 1, ...(isRenewal(room, now()) && { renewed: true }) });
  }),

  'gk-convert': change(({ room, me, after }) => {
    if (room.type !== 'group') return refuse(400, 'Только для групп');
    if (room.owner !== me) return refuse(403, 'Перевести группу может только владелец');
    if (room.gk) return ok({ ok: true, epoch: room.keyEpoch || 1, already: true });
    const converted = store.saveRoom({ ...room, gk: true, keyEpoch: 1, keyStale: false });
    after(() => events.broadcastRoomSettings(converted));
    return ok({ ok: true, epoch: 1, room: viewFor(converted, me, store) });
  }),

  'gk-missing': read(({ room, isPart }) => {
    if (!room.gk) return refuse(400, 'Группа не на общем ключе');
    if (!isPart) return NOT_IN;
    const epoch = room.keyEpoch || 1;
    const holders = new Set(store.channelKeyHolders(room.id, epoch));
    const participants = participantsOf(room).filter((user) => !isBanned(room, user));
    const missing = participants.filter((user) => !holders.has(user)).slice(0, MAX_MISSING);
    return ok({ epoch, total: participants.length, missing });
  }),
});
