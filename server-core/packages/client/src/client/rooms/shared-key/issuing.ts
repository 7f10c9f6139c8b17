/** Gives the key of a shared-key group to its members: a new epoch to all, the held ones to a newcomer. */

import { errorMessage, inParallel } from '@tarvesk/basics';
import { CLIENT, type Fields, listOf, numberOr } from '@tarvesk/wire';
import { isManager } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import type { Client } from '../../types/client.ts';
import { GRANT_PATH, handOut, type KeyGrant, openedEpoch, ROTATE_PATH } from '../keys/grants.ts';
import { epochOf, isSharedKeyGroup, keyHoldersOf, type RoomView } from '../room-view.ts';
import type { HealReport } from './healing.ts';

const WORKERS = 8;
const BATCH = 500;
const MAX_SURVEYED = 2000;
const MAX_OLD_LISTED = 50;
const DEVICES_MAX_AGE_MS = 60_000;

export interface KeyIssueReport {
  epoch: number;
  total: number;
  granted: number;
  failed: { userId: string; why: string }[];
}

export type Rotation = { epoch: number; already: true } | KeyIssueReport;

export interface Readiness {
  total: number;
  /** Every device of the user can read the group. */
  ready: number;
  partial: number;
  old: number;
  unknown: number;
  oldUsers: string[];
}

export interface IssuingMembers {
  /** With `expect` only the first of several participants opens the epoch. */
  rotateGk(roomId: string, expect?: number): Promise<Rotation>;
  /** Gives the held keys to one participant; resolves with their number. */
  grantKeysTo(roomId: string, userId: string, room?: RoomView): Promise<number>;
  /** Who could read the group after its conversion. */
  gkReadiness(roomId: string): Promise<Readiness>;
  /** Turns the owner's group into one that shares a key. */
  convertToGk(roomId: string): Promise<Rotation | (HealReport & { already: true })>;
}

export interface KeyIssuing {
  /**
   * Makes the key of a new epoch. Its maker's grant is the first: it tells other managers that the key exists and is on its
   * way, and later devices of this account find it.
   */
  createKey(roomId: string, epoch: number): Promise<string>;
  /** Without a list everybody gets it. */
  issueKey(
    roomId: string,
    epoch: number,
    key: string,
    onlyThese?: readonly string[],
  ): Promise<KeyIssueReport>;
}

type Needs = Pick<
  Client,
  | 'rooms'
  | '_gkRooms'
  | '_log'
  | '_post'
  | 'deviceList'
  | 'ensureChannelKeys'
  | 'getRoom'
  | 'gkHeal'
  | 'requestChannelKeys'
  | 'userId'
>;

export function issuing(c: Needs): IssuingMembers & { rooms: KeyIssuing } {
  async function hasNewDevices(userId: string): Promise<'ready' | 'partial' | 'old' | 'unknown'> {
    const devices = await c.deviceList(userId, { maxAgeMs: DEVICES_MAX_AGE_MS }).catch(() => []);
    const capable = devices.filter(({ bundle }) => listOf(bundle.caps).includes('gk1')).length;
    if (devices.length === 0) return 'unknown';
    if (capable === devices.length) return 'ready';
    return capable > 0 ? 'partial' : 'old';
  }

  return {
    async rotateGk(roomId, expect) {
      const reply = await c._post(ROTATE_PATH, { roomId, ...(expect !== undefined && { expect }) });
      const epoch = openedEpoch(reply);
      if (!reply.already) return c.rooms.issueKey(roomId, epoch, await c.rooms.createKey(roomId, epoch));
      await c.ensureChannelKeys(roomId);
      if (!c.rooms.keys.get(roomId, epoch)) void c.requestChannelKeys(roomId);
      return { epoch, already: true };
    },

    async grantKeysTo(roomId, userId, room) {
      const view = room ?? (await c.getRoom(roomId));
      const log = (text: string): void => c._log(`[gk] ключ ${roomId} → ${userId}: ${text}`);
      const hasKeys = view.type === 'channel' || isSharedKeyGroup(view);
      if (!hasKeys || !keyHoldersOf(view).includes(userId)) return 0;

      await c.ensureChannelKeys(roomId);
      const target = await c.rooms.wrapTarget(userId).catch((error: unknown) => {
        log(`нет ключа собеседника — ${errorMessage(error)}`);
        return null;
      });
      if (!target?.identityKey && !target?.pgpPublicKey) return 0;

      const onlyCurrent = isSharedKeyGroup(view) && view.historyVisible === false;
      if (onlyCurrent) void attempt(() => c.rooms.renewSectionNames(view));
      const grants: KeyGrant[] = [];
      for (const [name, key] of await c.rooms.shareableKeys(view)) {
        const epoch = Number(name);
        if (onlyCurrent && epoch !== epochOf(view)) continue;
        try {
          grants.push(await c.rooms.grantOf(userId, target, roomId, epoch, key));
        } catch (error) {
          log(`не зашифровать — ${errorMessage(error)}`);
        }
      }
      // Whoever asks wants the current key first. If nobody has it, a manager opens the next epoch.
      const hasCurrent = grants.some(({ epoch }) => epoch === epochOf(view));
      if (!hasCurrent && isManager(view, c.userId)) {
        void attempt(() => (isSharedKeyGroup(view) ? c.gkHeal(roomId) : c.rooms.replaceLostKey(roomId)));
      }
      if (grants.length === 0) {
        log('у меня нет ключа ни одной эпохи');
        return 0;
      }
      try {
        await c._post(GRANT_PATH, { roomId, grants });
      } catch (error) {
        log(`сервер: ${errorMessage(error)}`);
        throw error;
      }
      log(`выдан (эпохи ${grants.map(({ epoch }) => epoch).join(',')})`);
      return grants.length;
    },

    async gkReadiness(roomId) {
      const { owner, admins = [], members = [] } = await c.getRoom(roomId);
      const users = [...new Set([owner, ...admins, ...members])]
        .filter((user): user is string => Boolean(user))
        .slice(0, MAX_SURVEYED);
      const readiness: Readiness = {
        total: users.length,
        ready: 0,
        partial: 0,
        old: 0,
        unknown: 0,
        oldUsers: [],
      };
      const states = await inParallel(users, WORKERS, (user) => hasNewDevices(user));
      for (const state of states) readiness[state]++;
      readiness.oldUsers = users.filter((_, n) => states[n] === 'old').slice(0, MAX_OLD_LISTED);
      return readiness;
    },

    async convertToGk(roomId) {
      const reply: Fields = await c._post(`${CLIENT}rooms/gk-convert`, { roomId });
      c._gkRooms.add(roomId);
      const epoch = epochOf({ keyEpoch: reply.epoch });
      if (!reply.already) return c.rooms.issueKey(roomId, epoch, await c.rooms.createKey(roomId, epoch));
      return { epoch, already: true, ...(await c.gkHeal(roomId).catch(() => ({}))) };
    },

    rooms: {
      async createKey(roomId, epoch) {
        const key = c.rooms.keys.create(roomId, epoch);
        await attempt(async () => {
          const target = await c.rooms.wrapTarget(c.userId);
          const grant = await c.rooms.grantOf(c.userId, target, roomId, epoch, key);
          await c._post(GRANT_PATH, { roomId, grants: [grant] });
        });
        return key;
      },

      async issueKey(roomId, epoch, key, onlyThese) {
        const holders = keyHoldersOf(await c.getRoom(roomId));
        const wanted = onlyThese && new Set(onlyThese);
        const users = wanted ? holders.filter((user) => wanted.has(user)) : holders;
        const report: KeyIssueReport = { epoch, total: users.length, granted: 0, failed: [] };

        function fail(userId: string, why: string): void {
          report.failed.push({ userId, why });
          c._log(`[gk] ключ ${roomId} эп.${epoch} → ${userId}: НЕ выдан — ${why || 'ошибка'}`);
        }
        async function wrap(userId: string): Promise<KeyGrant[]> {
          try {
            const target = await c.rooms.recentTarget(userId);
            if (target.identityKey) return [await c.rooms.grantOf(userId, target, roomId, epoch, key)];
            fail(userId, 'нет ключа личности');
          } catch (error) {
            fail(userId, errorMessage(error));
          }
          return [];
        }
        await handOut(users, BATCH, wrap, async (grants) => {
          try {
            const { stored } = await c._post(GRANT_PATH, { roomId, grants });
            const taken = Math.min(numberOr(stored, grants.length), grants.length);
            report.granted += taken;
            for (const { userId } of grants.slice(taken)) fail(userId, 'сервер не принял');
          } catch (error) {
            for (const { userId } of grants) fail(userId, `сервер: ${errorMessage(error)}`);
          }
        });

        const { granted, total, failed } = report;
        const missed = failed.length > 0 ? `, не выдан ${failed.length}` : '';
        c._log(`[gk] ключ ${roomId} эп.${epoch}: выдан ${granted} из ${total}${missed}`);
        return report;
      },
    },
  };
}
