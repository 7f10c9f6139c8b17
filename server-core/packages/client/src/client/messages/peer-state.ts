/** Whether a user still exists and whether its homeserver answers, with a cache for the host's chat list. */
import { AppError, inChunks } from '@tarvesk/basics';
import {
  CLIENT,
  type Fields,
  fieldsOf,
  GONE_TEXT,
  isFields,
  isGoneCode,
  isRoomId,
  MAX_PEER_STATES,
  textOr,
  withQuery,
} from '@tarvesk/wire';
import { isRecent } from '../../util/throttle.ts';
import { bundlePath } from '../net/paths.ts';
import { codeOf, statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import type { Messages, MessagesMembers, PeerState, SendResult } from './types.ts';

export const GONE_CODES: readonly string[] = Object.keys(GONE_TEXT);

export const goneError = ({
  gone,
  deletedAt,
  diedOn,
}: Pick<SendResult, 'gone' | 'deletedAt' | 'diedOn'>): AppError =>
  Object.assign(new AppError(isGoneCode(gone) ? GONE_TEXT[gone] : 'Получатель недоступен', { code: gone }), {
    gone: true,
    ...(deletedAt ? { deletedAt } : {}),
    ...(diedOn ? { diedOn } : {}),
  });

const MINUTE = 60_000;
const LONG = 360 * MINUTE;
/** How long a state is remembered. A friend without an account may sign up a minute later, and would get no files. */
const LIFETIMES: Record<string, number> = { ok: 10 * MINUTE, unreachable: MINUTE, 'no-such-user': MINUTE };

function stateOf(reply: Fields): PeerState | null {
  const state = textOr(reply.state, '');
  if (!state) return null;
  return {
    state,
    ...(reply.deletedAt ? { deletedAt: reply.deletedAt } : {}),
    ...(reply.diedOn ? { diedOn: reply.diedOn } : {}),
    ...(reply.stale ? { stale: true } : {}),
  };
}

/** The state of a user whose keys the homeserver has refused to give. */
function stateOfRefusal(error: unknown): PeerState | null {
  const code = codeOf(error);
  const status = statusOf(error);
  if (isGoneCode(code)) return { state: code };
  if (status === 404 && code === 'not-found') return { state: 'no-such-user' };
  if (code === 'server-unreachable' || (status ?? 0) >= 500) return { state: 'unreachable' };
  return null;
}

export function peerStates(c: Client) {
  const cache = new Map<string, PeerState & { _at: number }>();

  function cached(peerId: string, anyAge = false): PeerState | null {
    const entry = cache.get(peerId);
    if (!entry) return null;
    const { _at, ...state } = entry;
    return anyAge || isRecent(_at, LIFETIMES[state.state] ?? LONG) ? state : null;
  }

  async function ask(peerId: string): Promise<PeerState | null> {
    try {
      return stateOf(await c._get(withQuery(`${CLIENT}peer-state`, { userId: peerId })));
    } catch (error) {
      if (statusOf(error) !== 404 || codeOf(error) !== 'not-found') throw error;
    }
    // An older homeserver doesn't know this question, but refuses the keys of a user who is gone.
    try {
      await c._get(bundlePath(peerId));
      return { state: 'ok' };
    } catch (error) {
      if (statusOf(error) === undefined) throw error;
      return stateOfRefusal(error);
    }
  }

  return {
    async peerState(peerId, { fresh = false } = {}) {
      if (!peerId || peerId === c.userId || isRoomId(peerId)) return { state: 'ok' };
      const known = fresh ? null : cached(peerId);
      if (known) return known;
      try {
        const state = await ask(peerId);
        if (!state) return { state: 'unknown' };
        c.messages.setPeerState(peerId, state);
        return state;
      } catch (error) {
        const offline = statusOf(error) === undefined;
        return { state: (offline && cached(peerId, true)?.state) || 'unknown' };
      }
    },

    async peerStates(ids, { fresh = false } = {}) {
      const valid = ids.filter(
        (id) => typeof id === 'string' && id.includes(':') && id !== c.userId && !isRoomId(id),
      );
      const found: Record<string, PeerState> = {};
      const asked: string[] = [];
      for (const id of new Set(valid)) {
        const known = fresh ? null : cached(id);
        if (known) found[id] = known;
        else asked.push(id);
      }
      try {
        for (const userIds of inChunks(asked, MAX_PEER_STATES)) {
          const reply = await c._post(`${CLIENT}peer-states`, { userIds });
          for (const [id, value] of Object.entries(fieldsOf(reply.states))) {
            const state = isFields(value) ? stateOf(value) : null;
            if (!state) continue;
            c.messages.setPeerState(id, state);
            found[id] = state;
          }
        }
      } catch {
        // The host later asks one by one for the states that are missing.
      }
      return found;
    },

    messages: {
      setPeerState: (peerId, state) => void cache.set(peerId, { ...state, _at: Date.now() }),
    },
  } satisfies Partial<MessagesMembers> & { messages: Partial<Messages> };
}
