/** Whether users still exist, here and on other homeservers. */
import { isSuccess } from '@tarvesk/platform';
import { FEDERATION, fieldsOf, isFields, isGoneCode, listOf, MAX_PEER_STATES } from '@tarvesk/wire';
import type { PeerAnswer } from '../federation/index.ts';
import type { Services } from '../services.ts';

const MAX_DOMAINS = 30;
const TIMEOUT_MS = 8000;
/** A loose form of user ids, since other servers may allow other names. */
const LOOSE_USER_ID = /^[^:\s]+:\S+$/;

export interface PeerState {
  state: string;
  deletedAt?: unknown;
  diedOn?: unknown;
  bundle?: unknown;
}
type States = Record<string, PeerState>;

export const isLooseUserId = (value: unknown): value is string =>
  typeof value === 'string' && LOOSE_USER_ID.test(value);

/** A user's state, with only these fields of another server's answer. */
const stateWith = (state: string, { deletedAt, diedOn, bundle }: Record<string, unknown>): PeerState => ({
  state,
  ...(deletedAt ? { deletedAt } : undefined),
  ...(diedOn ? { diedOn } : undefined),
  ...(bundle ? { bundle } : undefined),
});

function readState(value: unknown): PeerState | null {
  const fields = fieldsOf(value);
  return typeof fields.state === 'string' ? stateWith(fields.state, fields) : null;
}

/**
 * Tells from the answer to a request for a user's keys whether he exists. Older servers can't be asked for his state.
 */
function stateFromBundle({ status, data }: PeerAnswer): PeerState {
  if (isSuccess(status) || !isFields(data)) return { state: 'ok' };
  if (isGoneCode(data.code)) return stateWith(data.code, data);
  return { state: status === 404 && !data.code ? 'no-such-user' : 'ok' };
}

type Needs = Pick<Services, 'store' | 'rules' | 'delivery' | 'federation' | 'now'>;

export function createPeerStates(needs: Needs) {
  const {
    store,
    rules: { isLocal, domainOf },
    delivery: { recipientGone, goneInfo },
    federation: { askHome, federationAsk },
  } = needs;

  function localState(userId: string): Record<string, unknown> {
    const code = recipientGone(userId);
    return code ? { ...goneInfo(userId, code), code } : { state: 'ok' };
  }

  /**
   * With `keys`, the state includes the user's public keys. One-time keys are left out, since each is for a single
   * first message.
   */
  function localStateInList(userId: string, keys: unknown): PeerState {
    const { state, ...dates } = localState(userId);
    const bundle = keys && state === 'ok' && { ...fieldsOf(store.getBundle(userId)), oneTimePreKeys: [] };
    return stateWith(String(state), { ...dates, bundle });
  }

  async function askServer(domain: string, userIds: string[], keys: unknown, states: States): Promise<void> {
    const question = { userIds, keys: Boolean(keys) };
    const answer = await federationAsk(domain, `${FEDERATION}peer-states`, question, TIMEOUT_MS);
    // Older servers don't have this route. The client then asks about each user alone.
    if (answer && !isSuccess(answer.status)) return;
    if (!isFields(answer?.data)) {
      for (const userId of userIds) states[userId] = { state: 'unreachable' };
      return;
    }
    const told = fieldsOf(answer.data.states);
    for (const userId of userIds) {
      const state = Object.hasOwn(told, userId) ? readState(told[userId]) : null;
      if (state) states[userId] = state;
    }
  }

  async function remoteState(userId: string): Promise<PeerState | null> {
    const answer = await askHome(userId, 'peer-state', { timeoutMs: TIMEOUT_MS });
    if (!answer) return null;
    const state = isSuccess(answer.status) ? readState(answer.data) : null;
    if (state) return state;
    const bundle = await askHome(userId, 'bundle', { timeoutMs: TIMEOUT_MS });
    return bundle && stateFromBundle(bundle);
  }

  function silence(domain: string): { stale?: true; since?: number } {
    const since = needs.federation.fedOldestQueued(domain);
    return since && needs.now() - since > needs.federation.fedStaleMs ? { stale: true, since } : {};
  }

  return {
    localState,

    /** Answers another homeserver that asks about users of this one. */
    localStates({ userIds, keys }: Record<string, unknown>): States {
      const asked = [...new Set(listOf(userIds))].slice(0, MAX_PEER_STATES);
      const local = asked.filter((userId) => typeof userId === 'string').filter(isLocal);
      return Object.fromEntries(local.map((userId) => [userId, localStateInList(userId, keys)]));
    },

    async statesOf({ keys, ...asked }: Record<string, unknown>): Promise<States> {
      const userIds = [...new Set(listOf(asked.userIds).filter(isLooseUserId))].slice(0, MAX_PEER_STATES);
      const states: States = {};
      for (const userId of userIds.filter(isLocal)) states[userId] = localStateInList(userId, keys);
      const away = userIds.filter((userId) => !isLocal(userId));
      const servers = [...Map.groupBy(away, (userId) => domainOf(userId) ?? '')].slice(0, MAX_DOMAINS);
      await Promise.all(servers.map(([domain, group]) => askServer(domain, group, keys, states)));
      return states;
    },

    async stateOf(userId: string): Promise<object> {
      if (isLocal(userId)) return localState(userId);
      const domain = domainOf(userId) ?? '';
      // This is read before the other server is asked. Its answer would start the requests that wait for it, and it
      // would no longer look silent.
      const stale = silence(domain);
      return (await remoteState(userId)) ?? { state: 'unreachable', ...stale };
    },
  };
}
