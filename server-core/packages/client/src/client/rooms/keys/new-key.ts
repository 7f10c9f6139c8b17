/** Opens the next epoch of a room or closed section, and gives its key to all readers before anything is written under it. */
import { AppError, joinedByName } from '@tarvesk/basics';
import { numberOr } from '@tarvesk/wire';
import { attempt } from '../../../util/attempt.ts';
import type { Client } from '../../types/client.ts';
import { keyRoomOf } from './circle.ts';
import type { KeyIssueReport } from './grants.ts';
import { SAME_CHANGE_MS } from './wraps.ts';

export const NO_EPOCH = 'Сервер не назвал эпоху ключа';

/** "already": another reader has opened the epoch, and gives its key. */
export type Rotation = { epoch: number; already: true } | KeyIssueReport;

/** Everywhere `sec` is a closed section; null: the whole room. `isRenewal`: a member has new account keys. */
export interface NewKeys {
  /** Opens the next epoch, and gives out its key. `expect`: the present one, as in `Circle`. */
  rotateKey(roomId: string, sec: string | null, expect?: number, isRenewal?: boolean): Promise<Rotation>;
  /** Makes the key of an epoch that was just opened, and gives it to all readers. */
  issueKey(roomId: string, sec: string | null, epoch: number, isRenewal?: boolean): Promise<KeyIssueReport>;
  /** Makes the key, and has the homeserver keep it for the user's later devices. */
  createKey(roomId: string, sec: string | null, epoch: number, isRenewal?: boolean): Promise<void>;
  /** Gives the readers the key that this device has made, if that has failed until now. To be called before a text is written. */
  giveOwnKey(roomId: string, sec: string | null, epoch: number): Promise<void>;
}

export function newKeys(c: Client): NewKeys {
  const giveOnce = joinedByName<KeyIssueReport>();

  const giveFirst = (roomId: string, sec: string | null, epoch: number, isNew: boolean) =>
    giveOnce(`${keyRoomOf(roomId, sec)} ${epoch}`, async () => {
      // A user who was removed in the meantime must not get the key.
      const room = await c.getRoom(roomId);
      const report = await (isNew ? c.rooms.giveNewKey(room, sec, epoch) : c.rooms.giveKey(room, sec));
      if (report.granted > 0 || report.total === 0) c.ungivenKeys.delete(keyRoomOf(roomId, sec));
      return report;
    });

  return {
    async rotateKey(roomId, sec, expect, isRenewal = false) {
      const circle = c.rooms.circleOf(roomId, sec);
      // The homeserver calls a private channel public. The loaded keys tell whether that is true: then it gets the next
      // key, too.
      if (!sec && c.rooms.isDisputed(roomId)) await circle.load();
      const reply = await circle.rotate(expect);
      const epoch = numberOr(reply.epoch, 0);
      // Nobody could find the new key again under a wrong epoch.
      if (!Number.isSafeInteger(epoch) || epoch < 1) throw new AppError(NO_EPOCH, { code: 'server-error' });
      if (!reply.already) return c.rooms.issueKey(roomId, sec, epoch, isRenewal || reply.renewed === true);
      await circle.load();
      if (!c.rooms.keys.get(circle.keyRoom, epoch)) void c.requestChannelKeys(roomId);
      return { epoch, already: true };
    },

    async issueKey(roomId, sec, epoch, isRenewal) {
      await c.rooms.createKey(roomId, sec, epoch, isRenewal);
      void attempt(() => c.rooms.tellOwnDevices(keyRoomOf(roomId, sec), [String(epoch)]));
      return giveFirst(roomId, sec, epoch, true);
    },

    async createKey(roomId, sec, epoch, isRenewal = false) {
      const circle = c.rooms.circleOf(roomId, sec);
      const { keyRoom } = circle;
      c.ungivenKeys.add(keyRoom);
      const key = c.rooms.keys.create(keyRoom, epoch, Date.now() + (isRenewal ? SAME_CHANGE_MS : 0));
      c._staleKeys.delete(keyRoom);
      // The key is stored for this user first. By that the other managers see that there is one, and that they will get
      // it.
      await attempt(async () => {
        const own = await c.rooms.wrapTarget(c.userId);
        await circle.grant([await c.rooms.grantOf(c.userId, own, keyRoom, epoch, key)]);
      });
    },

    async giveOwnKey(roomId, sec, epoch) {
      if (c.ungivenKeys.has(keyRoomOf(roomId, sec))) await giveFirst(roomId, sec, epoch, false);
    },
  };
}
