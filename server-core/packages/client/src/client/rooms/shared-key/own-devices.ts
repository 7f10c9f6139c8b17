/** Room keys between the devices of one account, which need no other participant for it. */
import { type Fields, fieldsOf, isFields, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { attempt } from '../../../util/attempt.ts';
import { mayRun } from '../../../util/throttle.ts';
import type { Client } from '../../types/client.ts';

const ASK_EVERY_MS = 20_000;
const ANSWER_EVERY_MS = 15_000;

/** `keyRoom` is a room id, or the name under which a closed section's keys are filed. */
export interface OwnDeviceKeys {
  askOwnDevices(keyRoom: string): void;
  answerOwnDevice(obj: Fields): Promise<void>;
  /** True when a key was new. */
  takeOwnKey(obj: Fields): boolean;
}

export function ownDeviceKeys(c: Client): OwnDeviceKeys {
  const askedAt = new Map<string, number>();
  const answeredAt = new Map<string, number>();

  /** Who wrapped the keys that the homeserver may have planted: the other device must not take them as proven. */
  function wrappersOf(keyRoom: string, epochs: readonly string[]): Record<string, string> {
    const wrappers = epochs.map((epoch) => [epoch, c.rooms.keys.unprovenWrapper(keyRoom, Number(epoch))]);
    return Object.fromEntries(wrappers.filter(([, wrapper]) => wrapper !== null));
  }

  /** Who has a new root is given keys by their age. */
  const timesOf = (keyRoom: string, epochs: readonly string[]): Record<string, number> =>
    Object.fromEntries(epochs.map((epoch) => [epoch, c.rooms.keys.newUntil(keyRoom, Number(epoch))]));

  return {
    askOwnDevices(keyRoom) {
      if (!mayRun(askedAt, keyRoom, ASK_EVERY_MS)) return;
      void c.sync.broadcast({ t: 'gk-keyreq', roomId: keyRoom, dev: c.deviceId });
    },

    async answerOwnDevice({ roomId, dev }) {
      const keyRoom = nonEmpty(roomId);
      if (!keyRoom || dev === c.deviceId) return;
      const keys = { ...c.rooms.keys.of(keyRoom) };
      const epochs = Object.keys(keys);
      if (epochs.length === 0 || !mayRun(answeredAt, keyRoom, ANSWER_EVERY_MS)) return;
      await c.sync.broadcast({
        t: 'gk-key',
        roomId: keyRoom,
        keys,
        by: wrappersOf(keyRoom, epochs),
        made: timesOf(keyRoom, epochs),
        closed: c.rooms.isClosed(keyRoom),
      });
      c._log(`[gk] ключ ${keyRoom} → своему устройству ${textOr(dev, '?')} (эпох ${epochs.length})`);
      // Devices that the account will have later find it on the homeserver.
      await attempt(() => c.grantKeysTo(keyRoom, c.userId));
    },

    takeOwnKey({ roomId, keys, by, made, closed }) {
      const keyRoom = nonEmpty(roomId);
      if (!keyRoom || !isFields(keys)) return false;
      if (closed) c._privateChannels.add(keyRoom);
      const wrappers = new Map(Object.entries(fieldsOf(by)));
      const times = new Map(Object.entries(fieldsOf(made)));
      const added = Object.entries(keys).filter(([epoch, key]) =>
        c.rooms.keys.put(
          keyRoom,
          epoch,
          key,
          textOr(wrappers.get(epoch), undefined),
          numberOr(times.get(epoch), 0),
        ),
      );
      if (added.length === 0) return false;
      c._log(`[gk] ключ ${keyRoom}: получен от своего устройства (эпох ${added.length})`);
      return true;
    },
  };
}
