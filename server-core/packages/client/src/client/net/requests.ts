/** JSON requests to the own homeserver, and the one report that it has ended this session. */
import { type Fields, textOr } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import { type CountingFetch, meteredFetch } from '../../traffic/metered-fetch.ts';
import { attempt } from '../../util/attempt.ts';
import type { Client } from '../types/client.ts';
import { readJson } from './body.ts';
import { refusal } from './request-error.ts';
import type { NetMembers } from './types.ts';

const JSON_TYPE = { 'content-type': 'application/json' };

type Needs = Pick<
  Client,
  | 'baseUrl'
  | 'token'
  | 'traffic'
  | 'outbox'
  | '_authLost'
  | 'onAuthLost'
  | '_onEvent'
  | '_fx'
  | '_headers'
  | '_timedFetch'
  | '_reqTimeoutMs'
  | '_noteSrvDate'
  | '_checkAuthLost'
>;
type RequestApi = Pick<NetMembers, '_post' | '_get' | '_headers' | '_fx' | '_checkAuthLost'>;

interface Request {
  path: string;
  options: RequestInit;
  auth: boolean;
  cat: TrafficCat | undefined;
  bytes?: number;
}

export function requests(c: Needs): RequestApi {
  const fetches = new Map<TrafficCat, CountingFetch>();

  async function send({ path, options, auth, cat, bytes = 0 }: Request): Promise<Fields> {
    const idleMs = c._reqTimeoutMs(bytes);
    const response = await c._timedFetch(c._fx(cat), c.baseUrl + path, options, bytes);
    c._noteSrvDate(response);
    const reply = await readJson(response, idleMs);
    if (response.ok) {
      if (auth) c.outbox.noteAnswer();
      return reply;
    }
    if (auth) c._checkAuthLost(response.status, reply);
    throw refusal(path, response.status, reply);
  }

  return {
    _post(path, payload, auth = true, cat, moved = 0) {
      const body = JSON.stringify(payload);
      const headers = auth ? c._headers() : JSON_TYPE;
      const bytes = body.length + moved;
      return send({ path, options: { method: 'POST', headers, body }, auth, cat, bytes });
    },

    _get: (path, cat) => send({ path, options: { headers: c._headers() }, auth: true, cat }),

    _headers: () => (c.token ? { ...JSON_TYPE, authorization: `Bearer ${c.token}` } : { ...JSON_TYPE }),

    _fx(cat = 'app') {
      const counting = fetches.get(cat) ?? meteredFetch(c.traffic, cat);
      fetches.set(cat, counting);
      return counting;
    },

    _checkAuthLost(status, reply) {
      if (status !== 401 || !c.token || c._authLost) return;
      if (!textOr(reply.error, '').includes('Нужен токен')) return;
      c._authLost = true;
      const event = { kind: 'session-revoked' as const, at: Date.now() };
      void attempt(() => (c.onAuthLost ? c.onAuthLost(event) : c._onEvent?.(event)));
    },
  };
}
