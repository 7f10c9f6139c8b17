/** Tells a room's owner which participants its messages can't reach, and why. */

import { isSuccess } from '@tarvesk/platform';
import { turnOf } from '@tarvesk/service/shared-loop';
import { FEDERATION } from '@tarvesk/wire';
import { canManage, participantsOf, type RoomRecord } from '../rooms/index.ts';
import { ok, type RoomOpNeeds, type RoomOpResult, refuse } from './context.ts';

interface DiagEntry {
  user: string;
  local: boolean;
  reachable: boolean;
  /** Whether the user has a key of the channel. Null for groups, whose keys the server doesn't see. */
  hasKey: boolean | null;
  /** Why messages can't reach the user. Empty when they can. */
  reason: string;
}

const TIMEOUT_MS = 6000;
const USERS_A_TURN = 200;
const NO_KEY_HERE = 'нет опубликованного ключа на этом сервере (пусть перезайдёт)';

export function createDiagnostics({ store, rules, federation }: RoomOpNeeds) {
  async function reasonAway(domain: string, user: string): Promise<{ reason: string; silent?: true }> {
    const path = `${FEDERATION}bundle?userId=${encodeURIComponent(user)}`;
    const answer = domain ? await federation.federationGet(domain, path, TIMEOUT_MS) : null;
    if (!answer) {
      const ports = federation.fedPorts.join('/');
      return {
        reason: `не достучались до «${domain}» на стандартных портах тарвеска (${ports}) — проверьте, что там слушает тарвеск и порт открыт в firewall`,
        silent: true,
      };
    }
    if (isSuccess(answer.status)) return { reason: '' };
    const base = await federation.resolveBaseUrl(domain);
    return {
      reason: `сервер «${domain}» отвечает (${base}), но ключ пользователя не найден (HTTP ${answer.status}) — пусть перезайдёт на своём сервере`,
    };
  }

  async function channelDiag(room: RoomRecord, me: string): Promise<DiagEntry[]> {
    const isChannel = room.type === 'channel';
    const epoch = String(room.keyEpoch || 1);
    const secretOnServer = isChannel && Object.hasOwn(store.getChannelSecrets(room.id), epoch);
    const hasKey = (user: string) =>
      isChannel ? secretOnServer || Object.keys(store.getChannelKeys(room.id, user)).length > 0 : null;

    /** By domain, why a silent homeserver gave no answer. It is waited for once, and not for each of its users. */
    const silent = new Map<string, string>();
    const report: DiagEntry[] = [];
    for (const [index, user] of participantsOf(room).entries()) {
      if (index % USERS_A_TURN === 0) await turnOf([me]);
      if (user === me) continue;
      const local = rules.isLocal(user);
      const domain = user.split(':')[1] ?? '';
      let reason = local && !store.getUser(user) ? NO_KEY_HERE : '';
      if (!local) {
        const known = silent.get(domain);
        const found = known === undefined ? await reasonAway(domain, user) : { reason: known };
        if (found.silent) silent.set(domain, found.reason);
        ({ reason } = found);
      }
      report.push({ user, local, reachable: reason === '', hasKey: hasKey(user), reason });
    }
    return report;
  }

  return async (me: string, roomId: string): Promise<RoomOpResult> => {
    const room = store.getRoom(roomId);
    if (!room) return refuse(404, 'Комната не найдена');
    if (!canManage(room, me)) return refuse(403, 'Диагностика доступна владельцу или админу');
    const report = await channelDiag(room, me);
    return ok({ report, domain: rules.domain, type: room.type, keyEpoch: room.keyEpoch ?? 0 });
  };
}
