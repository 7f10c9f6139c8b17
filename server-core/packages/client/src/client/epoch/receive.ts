/** Opens messages under epoch keys, in whatever order they come. */
import { AppError, errorMessage } from '@tarvesk/basics';
import { ekDecrypt } from '@tarvesk/crypto';
import { isFields, parseSealed } from '@tarvesk/wire';
import { unbound } from '../inbound/binding.ts';
import { tlMeta } from '../messages/references.ts';
import type { Client } from '../types/client.ts';
import type { EpochKeys } from './types.ts';

export const receiving = (c: Client): Pick<EpochKeys, 'decodeMessage'> => ({
  decodeMessage(env, { quiet = false, history = quiet, at } = {}) {
    const { from, fromDevice, to, roomId = null, msgId = '', payload } = env;
    const id = env.ek?.id ?? '';
    const failed = { from, roomId, msgId };
    const key = c.epoch.peerKey(from, id, to, at ?? undefined);
    if (!key) {
      // While the sender's devices are unknown, nobody is asked for the key. It may be here already, in an envelope
      // that can't be opened yet.
      if (!quiet && c.epoch.senderKey(from, fromDevice)) void c.epoch.request(from, id);
      return { ...failed, error: 'нет ключа эпохи', _ek: true };
    }

    let opened: unknown;
    try {
      if (payload && 'ct' in payload) {
        opened = parseSealed(ekDecrypt(key, msgId, `${from}|${msgId}|${id}`, payload), from === to);
      }
      if (!isFields(opened)) throw new AppError('', { code: 'damaged' });
    } catch (error) {
      return { ...failed, error: `EK: ${errorMessage(error) || 'сбой'}`, _ekBad: true };
    }

    // Each peer has the own key that was derived for it, and could seal a message in the user's name. Such messages are
    // dropped.
    if (from === c.userId && to !== from) return { from, kind: 'foreign-self', _ignore: true };
    const inner = unbound(c, opened, env, (time) => c.epoch.peerKey(from, id, to, time) !== null);
    if (!inner) return { from, kind: 'carried-off', _ignore: true };

    // A time-locked text is sealed under the same key as its announcement, and may arrive years later.
    const lock = tlMeta(inner.tl);
    if (lock) c.epoch.hold(from, id, lock.u, to);
    return c.inbound.toEvent(inner, env, history);
  },
});
