/** Opens whatever envelope arrives, with the one key that fits it, and tells what it holds. */
import { errorMessage } from '@tarvesk/basics';
import { type Fields, fieldsOf, isFields, textsOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { accountMessages } from './for-account.ts';
import { decodeRatchet, unproven, unreadable } from './ratchet.ts';
import type { DecodeOptions, Inbound } from './types.ts';

const WANT_MAX = 200;

type InternalKind = 'selfsync-fail' | 'self-echo' | 'history-skip' | 'ek-request';

/** An event that never reaches the host. Its envelope counts as processed. */
const ignored = (from: string, kind: InternalKind): ClientEvent => ({ _ignore: true, from, kind });

/** Whether an object from the history needs no answer any more: a key request, a greeting or a system line. */
const isSpent = (obj: Fields): boolean =>
  obj.t === 'ek-request' || obj.t === 'hs' || (obj.t === 'sync-sent' && fieldsOf(obj.inner).t === 'sys');

export function decoder(c: Client): Pick<Inbound, 'decode'> {
  const openForAccount = accountMessages(c);

  /**
   * Whether this device has sent or edited the message itself, and shows it already. In the stored history, or on a restored
   * device, it is new.
   */
  const isEcho = (obj: Fields, env: ReceivedEnvelope, { history, restored }: DecodeOptions): boolean =>
    Boolean(env.fromDevice) &&
    env.fromDevice === c.deviceId &&
    !env.sched &&
    !restored &&
    !(history && (obj.t === 'sync-sent' || obj.t === 'sync-edit'));

  function ownDeviceCopy(env: ReceivedEnvelope, options: DecodeOptions): ClientEvent {
    const obj = c.sync.open(env.selfsync);
    if (!obj) return ignored(env.from, 'selfsync-fail');
    if (isEcho(obj, env, options)) return ignored(env.from, 'self-echo');
    if (options.quiet && isSpent(obj)) return ignored(env.from, 'history-skip');
    return c.sync.decode(obj, env);
  }

  function rekeySignal(env: ReceivedEnvelope): ClientEvent {
    c.repair.noteSignal(env);
    const want = textsOf(env.want).slice(0, WANT_MAX);
    return { from: env.from, fromDevice: env.fromDevice ?? null, kind: 'rekey', want };
  }

  function epochKeyRequest({ from, fromDevice, req }: ReceivedEnvelope): ClientEvent {
    c.epoch.answerPeer(from, fromDevice ?? null, fieldsOf(req)).catch(() => {});
    return ignored(from, 'ek-request');
  }

  function accountMessage(env: ReceivedEnvelope, { quiet = false, history = quiet }: DecodeOptions) {
    const obj = openForAccount(env);
    if (obj === undefined) return unproven(env);
    if (quiet && obj && isSpent(obj)) return ignored(env.from, 'history-skip');
    return obj && c.inbound.toEvent(obj, env, history);
  }

  function decode(env: ReceivedEnvelope, noReestablish: boolean, options: DecodeOptions): ClientEvent {
    const { from } = env;
    const { quiet = false } = options;
    const own = from === c.userId;
    if (env.selfsync && own) return ownDeviceCopy(env, options);
    if (quiet && (env.rekey || env.kind === 'ek-request')) return ignored(from, 'history-skip');
    if (env.rekey && !own) return rekeySignal(env);
    if (env.kind === 'ek-share') return c.epoch.decodeShare(env);
    if (env.kind === 'ek-request' && !own) return epochKeyRequest(env);
    if (env.ek?.id && isFields(env.payload) && 'ct' in env.payload)
      return c.epoch.decodeMessage(env, options);
    const forAccount = accountMessage(env, options);
    if (forAccount) return forAccount;
    // Each message of a session can be opened only once. A second attempt, for the history, would fail and disturb the
    // live session.
    if (quiet) return unreadable(env, 'history-quiet');
    return decodeRatchet(c, env, noReestablish);
  }

  return {
    decode(env, noReestablish = false, options = null) {
      try {
        return decode(env, noReestablish, options ?? {});
      } catch (error) {
        // Everything in an envelope but its sender is the peer's word, and may have any form.
        return unreadable(env, errorMessage(error));
      }
    },
  };
}
