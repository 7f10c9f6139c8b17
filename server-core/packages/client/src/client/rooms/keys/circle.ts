/** Who reads under one key: everybody in a channel or in a group that shares one, or the readers of a closed section. */
import { type Fields, textsOf } from '@tarvesk/wire';
import { secById, sectionAdmits } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, isClosedSection, keyHoldersOf, type RoomView } from '../room-view.ts';

/** The name under which a closed section's keys are filed. */
export const secKeyRoom = (roomId: string, sec: string): string => `${roomId}/${sec}`;
/** The room in the name under which keys are filed. */
export const roomOfKey = (keyRoom: string): string => keyRoom.split('/', 1)[0] ?? '';
export const keyRoomOf = (roomId: string, sec: string | null): string =>
  sec ? secKeyRoom(roomId, sec) : roomId;

/** How the log names a key. */
export const keyInLog = (keyRoom: string, epoch: number | string): string =>
  `${keyRoom.includes('/') ? '[sec]' : '[gk]'} ключ ${keyRoom} эп.${epoch}`;

export const currentEpoch = (room: RoomView, sec: string | null): number =>
  epochOf((sec ? secById(room, sec) : room) ?? {});

/** Whether the present key has to be changed, since somebody who has left still holds it. */
export const isStale = (room: RoomView, sec: string | null): boolean =>
  Boolean((sec ? secById(room, sec) : room)?.keyStale);

/** Whether texts are written under the present key. A stale one is changed first, and an open section uses the room's. */
export const isInUse = (room: RoomView, sec: string | null): boolean =>
  !isStale(room, sec) && (!sec || isClosedSection(room, sec));

export const readersOf = (room: RoomView, sec: string | null): string[] =>
  keyHoldersOf(room).filter(sectionAdmits(room, sec));

export const managersOf = ({ owner, admins = [] }: RoomView): ReadonlySet<string> =>
  new Set([...(owner ? [owner] : []), ...admins]);

export interface KeyGrant {
  readonly userId: string;
  readonly epoch: number;
  readonly wrapped: string;
}

export interface Circle {
  /** The name under which the circle's keys are filed. */
  readonly keyRoom: string;
  load(): Promise<unknown>;
  /** Opens the next epoch. `expect`: the present one. If it was just changed, only managers of a whole room open another. */
  rotate(expect?: number): Promise<Fields>;
  /** Who lacks the key of the present epoch, or of the given one: older homeservers answer for the present one. */
  missing(epoch?: number): Promise<readonly string[]>;
  /** Stores keys on the homeserver, each wrapped for its reader. The homeserver can't open them. */
  grant(grants: readonly KeyGrant[]): Promise<Fields>;
}

export interface KeyCircles {
  /** `sec` null: the whole room. */
  circleOf(roomId: string, sec: string | null): Circle;
}

export function keyCircles(c: Client): KeyCircles {
  function sectionReaders(roomId: string, id: string): Circle {
    const ask = (op: string, fields?: Fields) => c.rooms.sectionRequest(roomId, op, { id, ...fields });
    return {
      keyRoom: secKeyRoom(roomId, id),
      load: () => c.ensureSecKeys(roomId, id),
      rotate: (expect) => ask('sec-rotate', expect ? { expect } : {}),
      missing: async (epoch) => textsOf((await ask('sec-missing', { epoch })).missing),
      grant: (grants) => ask('sec-grant', { grants }),
    };
  }

  const participants = (roomId: string): Circle => ({
    keyRoom: roomId,
    load: () => c.ensureChannelKeys(roomId),
    rotate: (expect) => c.rooms.post('channel/rotate', { roomId, ...(expect && { expect }) }),
    missing: async () => textsOf((await c.rooms.get('gk-missing', { roomId })).missing),
    grant: (grants) => c.rooms.post('channel/grant', { roomId, grants }),
  });

  return { circleOf: (roomId, sec) => (sec ? sectionReaders(roomId, sec) : participants(roomId)) };
}
