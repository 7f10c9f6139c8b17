/** Hands an operation on a room of another homeserver to that server. */
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
import type { Federation } from '../federation/index.ts';
import { type RoomOpResult, refuse } from './context.ts';

export interface RoomOpRequest extends Fields {
  readonly op: string;
  readonly me: string;
}

const TIMEOUT_MS = 30_000;
const UNREACHABLE = refuse(502, 'Домашний сервер комнаты недоступен');

/** What a client may see: on 401 it would end its session with the server that only passes the answer on. */
const mayPassOn = (status: number): boolean =>
  status === 200 || (status >= 400 && status <= 599 && status !== 401);

export const createForwarding =
  ({ federationAsk }: Pick<Federation, 'federationAsk'>) =>
  async (domain: string, request: RoomOpRequest): Promise<RoomOpResult> => {
    const answer = await federationAsk(domain, `${FEDERATION}room-op`, request, TIMEOUT_MS, request.me);
    return answer && mayPassOn(answer.status)
      ? { status: answer.status, data: fieldsOf(answer.data) }
      : UNREACHABLE;
  };
