/** The keys of closed sections: which one to write with, and where they come from. */
import { type Fields, fieldsOf } from '@tarvesk/wire';
import { isRecent } from '../../../util/throttle.ts';
import type { Client } from '../../types/client.ts';
import { secKeyRoom } from '../keys/circle.ts';
import type { Rotation } from '../keys/hand-out.ts';
import type { EpochKeys } from '../keys/key-store.ts';

const LOAD_EVERY_MS = 4000;

export interface SectionKeyMembers {
  /** All keys of the section that this user can have; asks at most every 4 s unless forced. Never fails. */
  ensureSecKeys(roomId: string, sec: string, force?: boolean): Promise<EpochKeys>;
  /** With `expect` only the first of several readers opens the epoch. */
  secRotate(roomId: string, sec: string, expect?: number): Promise<Rotation>;
}

export interface SectionKeys {
  sectionRequest(roomId: string, op: string, fields?: Fields): Promise<Fields>;
}

export function sectionKeys(c: Client): SectionKeyMembers & { rooms: SectionKeys } {
  /** Key room to its last load. */
  const loads = new Map<string, { at: number; done: Promise<void> }>();

  async function load(roomId: string, sec: string): Promise<void> {
    const keyRoom = secKeyRoom(roomId, sec);
    const { keys } = await c.rooms.sectionRequest(roomId, 'sec-keys', { id: sec }).catch((): Fields => ({}));
    await c.rooms.takeWraps(keyRoom, fieldsOf(keys));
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

    secRotate: (roomId, sec, expect) => c.rooms.rotateKey(roomId, sec, expect),

    rooms: {
      sectionRequest: (roomId, op, fields = {}) => c.rooms.post('sec', { op, roomId, ...fields }),
    },
  };
}
