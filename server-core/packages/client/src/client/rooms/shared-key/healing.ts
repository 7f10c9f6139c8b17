/** Brings a group's key to members who lack it, now and then and when they ask. */
import { errorMessage } from '@tarvesk/basics';
import { CLIENT, numberOr, textsOf, withQuery } from '@tarvesk/wire';
import { isManager } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { mayRun } from '../../../util/throttle.ts';
import type { Client } from '../../types/client.ts';
import { keptKeyWatch, lostKeyWatch } from '../keys/lost-key.ts';
import { epochOf, isSharedKeyGroup } from '../room-view.ts';
import type { KeyIssueReport } from './issuing.ts';

const HEAL_EVERY_MS = 600_000;

export interface HealReport extends Partial<KeyIssueReport> {
  notGk?: true;
  /** This device lacks the key itself and has asked for it. */
  noKey?: true;
  allHave?: true;
  members?: number;
  /** Nobody had the key: this device has opened the next epoch. */
  already?: true;
}

export interface HealingMembers {
  /** `all`: also to those who have the key by the homeserver's word. */
  gkHeal(roomId: string, options?: { all?: boolean }): Promise<HealReport>;
  /** Every known group, each at most once in ten minutes. */
  gkHealAll(): Promise<void>;
}

type Needs = Pick<
  Client,
  | '_get'
  | 'rooms'
  | '_gkRooms'
  | '_log'
  | 'ensureChannelKeys'
  | 'getRoom'
  | 'gkHeal'
  | 'requestChannelKeys'
  | 'rotateGk'
  | 'secHeal'
  | 'userId'
>;

export function healing(c: Needs): HealingMembers {
  const isLost = lostKeyWatch();
  const isKept = keptKeyWatch();
  const healedAt = new Map<string, number>();

  const isDue = (name: string): boolean => mayRun(healedAt, name, HEAL_EVERY_MS);

  async function whoLacksKey(roomId: string): Promise<{ missing: string[]; total: number }> {
    const { missing, total } = await c._get(withQuery(`${CLIENT}rooms/gk-missing`, { roomId }));
    return { missing: textsOf(missing), total: numberOr(total, 0) };
  }

  return {
    async gkHeal(roomId, { all = false } = {}) {
      await c.ensureChannelKeys(roomId);
      const room = await c.getRoom(roomId);
      if (!isSharedKeyGroup(room)) return { notGk: true, granted: 0, total: 0, failed: [] };
      const epoch = epochOf(room);
      const key = await c.rooms.sendingKey(room);
      if (key) void attempt(() => c.rooms.renewSectionNames(room));
      if (key && all) return c.rooms.issueKey(roomId, epoch, key);
      if (key) {
        const { missing, total } = await whoLacksKey(roomId);
        if (missing.length > 0) return c.rooms.issueKey(roomId, epoch, key, missing);
        return { epoch, granted: 0, total: 0, failed: [], allHave: true, members: total };
      }

      void c.requestChannelKeys(roomId);
      const isUseless = async () => {
        if (await c.rooms.isUnproven(room)) return true;
        const { missing, total } = await whoLacksKey(roomId);
        return total > 0 && missing.length >= total;
      };
      if (isManager(room, c.userId)) {
        if (await isLost(roomId, isUseless)) return c.rotateGk(roomId, epoch);
        const { missing, total } = await whoLacksKey(roomId);
        const hasOneHolder = total > 1 && total - missing.length === 1;
        const tryAgain = () => attempt(() => c.gkHeal(roomId));
        if (hasOneHolder && isKept(`${roomId} ${epoch}`, tryAgain)) return c.rotateGk(roomId, epoch);
      }
      return { noKey: true, epoch, granted: 0, total: 0, failed: [] };
    },

    async gkHealAll() {
      for (const roomId of [...c._gkRooms].filter(isDue)) {
        await c.gkHeal(roomId).catch((error: unknown) => {
          c._log(`[gk] до-раздача ${roomId}: ${errorMessage(error)}`);
        });
      }
      for (const roomId of c.rooms.withSections) {
        if (isDue(`sec:${roomId}`)) await attempt(() => c.secHeal(roomId));
      }
    },
  };
}
