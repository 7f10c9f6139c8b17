/** Hands an operation on a room of another homeserver to that server. */
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
import { type Federation, isPassingRefusal } from '../federation/index.ts';
import { type RoomOpResult, refuse } from './context.ts';

export interface RoomOpRequest extends Fields {
  readonly op: string;
  readonly me: string;
}

const TIMEOUT_MS = 30_000;
export const UNREACHABLE = refuse(502, 'Домашний сервер комнаты недоступен', 'server-unreachable');

export const createForwarding =
  ({ federationAsk }: Pick<Federation, 'federationAsk'>) =>
  async (domain: string, request: RoomOpRequest, timeoutMs = TIMEOUT_MS): Promise<RoomOpResult> => {
    const answer = await federationAsk(domain, `${FEDERATION}room-op`, request, timeoutMs, request.me);
    // The room's home refused this server, perhaps for a wrong clock. That says nothing of the user's rights.
    if (!answer || isPassingRefusal(answer.data)) return UNREACHABLE;
    return { status: answer.status, data: fieldsOf(answer.data) };
  };
