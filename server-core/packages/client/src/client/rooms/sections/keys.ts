/** The keys of closed sections: which one to write with, where they come from, and who is given them. */

import { errorMessage } from '@tarvesk/basics';
import { CLIENT, type Fields, fieldsOf, mayPassLater, numberOr, textsOf } from '@tarvesk/wire';
import { canReadSec, secById, secList } from '../../../room-rights/index.ts';
import { attempt } from '../../../util/attempt.ts';
import { isRecent } from '../../../util/throttle.ts';
import { statusOf } from '../../net/request-error.ts';
import type { Client } from '../../types/client.ts';
import { codedError } from '../coded-error.ts';
import { GRANT_PATH, handOut, type KeyGrant, openedEpoch } from '../keys/grants.ts';
import type { EpochKeys } from '../keys/key-store.ts';
import { secKeyRoom } from '../keys/origin.ts';
import type { RoomKey } from '../keys/sealed-object.ts';
import type { WrapTarget } from '../keys/wraps.ts';
import { epochOf, isSharedKeyGroup, type RoomView } from '../room-view.ts';

const LOAD_EVERY_MS = 4000;
const BATCH = 400;

export interface SectionKeyReport {
  epoch: number;
  /** Readers who lacked the key. */
  total: number;
  /** Wrapped keys that the homeserver took: a reader gets one for each epoch. */
  granted: number;
  /** Without a user: a whole request failed. */
  failed: { userId?: string; why: string }[];
}

export interface SectionKeyMembers {
  /** All keys of the section that this user can have; asks at most every 4 s unless forced. Never fails. */
  ensureSecKeys(roomId: string, sec: string, force?: boolean): Promise<EpochKeys>;
  /** With `expect` only the first of several readers opens the epoch. */
  secRotate(
    roomId: string,
    sec: string,
    expect?: number,
  ): Promise<{ epoch: number; already: true } | SectionKeyReport>;
}

export interface SectionKeys {
  sectionRequest(roomId: string, op: string, fields?: Fields): Promise<Fields>;
  /** What a closed section is written with now. */
  sectionKeyFor(room: RoomView, sec: string): Promise<RoomKey>;
  /** Gives every held key to the readers who lack this epoch's. */
  issueSectionKey(roomId: string, sec: string, epoch: number): Promise<SectionKeyReport>;

  /** Gives the user every held key of the sections that they may read. */
  grantSectionKeys(room: RoomView, userId: string): Promise<void>;
  /** Gives the coming owner all that this device can read. Fails when that can't be done now. */
  handOverKeys(room: RoomView, userId: string): Promise<void>;
}

/** What is refused now is refused at every try. */
function passOverRefusal(error: unknown): void {
  if (mayPassLater(error)) throw error;
}

type Needs = Pick<
  Client,
  | 'rooms'
  | '_log'
  | '_post'
  | 'ensureChannelKeys'
  | 'ensureSecKeys'
  | 'getRoom'
  | 'requestChannelKeys'
  | 'secHeal'
  | 'secRotate'
  | 'userId'
>;

export function sectionKeys(c: Needs): SectionKeyMembers & { rooms: SectionKeys } {
  /** Key room to its last load. */
  const loads = new Map<string, { at: number; done: Promise<void> }>();

  async function load(roomId: string, sec: string): Promise<void> {
    const keyRoom = secKeyRoom(roomId, sec);
    const { keys } = await c.rooms.sectionRequest(roomId, 'sec-keys', { id: sec }).catch((): Fields => ({}));
    await c.rooms.takeWraps(keyRoom, fieldsOf(keys));
  }

  /** The epoch to write in, after a lost reader was cut off: by this device or by a reader who was faster. */
  async function sendingEpoch(room: RoomView, sec: string): Promise<number> {
    const section = secById(room, sec);
    if (!section) throw codedError('sec-gone', 'Подпапка удалена');
    if (!section.keyStale) return epochOf(section);
    try {
      return (await c.secRotate(room.id, sec, epochOf(section))).epoch;
    } catch (error) {
      // The homeserver lets ordinary readers change the key only as long as it is due.
      const fresh = statusOf(error) === 403 && secById(await c.getRoom(room.id), sec);
      if (!fresh || fresh.keyStale) throw error;
      return epochOf(fresh);
    }
  }

  async function wrapEach(
    userId: string,
    target: WrapTarget,
    keyRoom: string,
    keys: readonly [string, string][],
  ): Promise<KeyGrant[]> {
    if (!target.identityKey) return [];
    const grants: KeyGrant[] = [];
    for (const [epoch, key] of keys) {
      const grant = await c.rooms.grantOf(userId, target, keyRoom, Number(epoch), key).catch(() => null);
      if (grant) grants.push(grant);
    }
    return grants;
  }

  /** Whoever cannot be asked about now gets the keys at a later time. */
  async function grantsFor(
    userId: string,
    keyRoom: string,
    keys: readonly [string, string][],
  ): Promise<KeyGrant[]> {
    const target = await c.rooms.wrapTarget(userId).catch(() => null);
    return target ? wrapEach(userId, target, keyRoom, keys) : [];
  }

  return {
    async ensureSecKeys(roomId, sec, force = false) {
      const keyRoom = secKeyRoom(roomId, sec);
      let last = loads.get(keyRoom);
      if (force || !last || !isRecent(last.at, LOAD_EVERY_MS)) {
        last = { at: Date.now(), done: load(roomId, sec) };
        loads.set(keyRoom, last);
      }
      await last.done;
      return c.rooms.keys.of(keyRoom);
    },

    async secRotate(roomId, sec, expect) {
      const reply = await c.rooms.sectionRequest(roomId, 'sec-rotate', {
        id: sec,
        ...(expect !== undefined && { expect }),
      });
      const epoch = openedEpoch(reply);
      if (reply.already) {
        await c.ensureSecKeys(roomId, sec, true);
        return { epoch, already: true };
      }
      // The own grant comes first: it tells managers that the key exists and is on its way.
      const keyRoom = secKeyRoom(roomId, sec);
      const key = c.rooms.keys.create(keyRoom, epoch);
      const grants = await grantsFor(c.userId, keyRoom, [[String(epoch), key]]);
      await attempt(() => c.rooms.sectionRequest(roomId, 'sec-grant', { id: sec, grants }));
      return c.rooms.issueSectionKey(roomId, sec, epoch);
    },

    rooms: {
      sectionRequest: (roomId, op, fields = {}) => c._post(`${CLIENT}rooms/sec`, { op, roomId, ...fields }),

      async sectionKeyFor(room, sec) {
        const epoch = await sendingEpoch(room, sec);
        const key = await c.rooms.writingKey(room, { sec, epoch });
        if (key) return key;

        c.rooms.askOwnDevices(secKeyRoom(room.id, sec));
        // The one that is stored may be of no use.
        void c.requestChannelKeys(room.id);
        // Perhaps nobody holds it: then a manager opens the next epoch.
        void attempt(() => c.secHeal(room.id));
        throw codedError('sec-nokey', 'Ждём ключ подпапки от участников — попробуйте через минуту');
      },

      async issueSectionKey(roomId, sec, epoch) {
        const keyRoom = secKeyRoom(roomId, sec);
        const missing = textsOf((await c.rooms.sectionRequest(roomId, 'sec-missing', { id: sec })).missing);
        // Whoever is let in later reads the section from its beginning.
        const held = Object.entries(c.rooms.keys.of(keyRoom)).filter(([name]) => Number(name) <= epoch);
        const report: SectionKeyReport = { epoch, total: missing.length, granted: 0, failed: [] };

        async function wrap(userId: string): Promise<KeyGrant[]> {
          const grants = await grantsFor(userId, keyRoom, held);
          if (grants.length === 0) report.failed.push({ userId, why: 'нет ключа личности' });
          return grants;
        }
        await handOut(missing, BATCH, wrap, async (grants) => {
          try {
            const { stored } = await c.rooms.sectionRequest(roomId, 'sec-grant', { id: sec, grants });
            report.granted += numberOr(stored, 0);
          } catch (error) {
            report.failed.push({ why: errorMessage(error) });
          }
        });

        const { granted, total, failed } = report;
        const missed = failed.length > 0 ? `, не выдан ${failed.length}` : '';
        c._log(`[sec] ключ ${keyRoom} эп.${epoch}: выдан ${granted} обёрток ${total} допущенным${missed}`);
        return report;
      },

      async grantSectionKeys(room, userId) {
        for (const { id } of secList(room)) {
          if (!canReadSec(room, id, userId) || !canReadSec(room, id, c.userId)) continue;
          const grants = await grantsFor(
            userId,
            secKeyRoom(room.id, id),
            await c.rooms.shareableKeys(room, id),
          );
          if (grants.length > 0) await c.rooms.sectionRequest(room.id, 'sec-grant', { id, grants });
        }
      },

      async handOverKeys(room, userId) {
        if (room.type !== 'channel' && !isSharedKeyGroup(room)) return;
        const target = await c.rooms.wrapTarget(userId);
        await c.ensureChannelKeys(room.id);
        const give = async (keyRoom: string, post: (grants: KeyGrant[]) => Promise<unknown>) => {
          const grants = await wrapEach(userId, target, keyRoom, Object.entries(c.rooms.keys.of(keyRoom)));
          if (grants.length > 0) await post(grants).catch(passOverRefusal);
        };
        await c.rooms.sendingKey(room);
        await give(room.id, (grants) => c._post(GRANT_PATH, { roomId: room.id, grants }));
        for (const { id } of secList(room)) {
          if (!canReadSec(room, id, c.userId)) continue;
          await c.ensureSecKeys(room.id, id);
          await c.rooms.sendingKey(room, { sec: id });
          await give(secKeyRoom(room.id, id), (grants) =>
            c.rooms.sectionRequest(room.id, 'sec-grant', { id, grants }),
          );
        }
      },
    },
  };
}
