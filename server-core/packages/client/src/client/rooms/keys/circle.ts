/** Who reads under one key: everybody in a channel or in a group that shares one, or the readers of a closed section. */
import { type Fields, textsOf } from '@tarvesk/wire';
import { secById, sectionAdmits } from '../../../room-rights/index.ts';
import type { Client } from '../../types/client.ts';
import { epochOf, isClosedSection, keyHoldersOf, type RoomView } from '../room-view.ts';

/** A closed section's keys are filed under a name of their own. */
export const secKeyRoom = (roomId: string, sec: string): string => `${roomId}/${sec}`;
/** The room to which the keys of that name belong. */
export const roomOfKey = (keyRoom: string): string => keyRoom.split('/', 1)[0] ?? '';
export const keyRoomOf = (roomId: string, sec: string | null): string =>
  sec ? secKeyRoom(roomId, sec) : roomId;

export const currentEpoch = (room: RoomView, sec: string | null): number =>
  epochOf((sec ? secById(room, sec) : room) ?? {});

/** Somebody has left who holds the key. */
export const isStale = (room: RoomView, sec: string | null): boolean =>
  Boolean((sec ? secById(room, sec) : room)?.keyStale);

/** Otherwise it only opens older texts: a stale key is changed by whoever writes next, and an open section uses the room's. */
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
  /** Where its keys are filed. */
  readonly keyRoom: string;
  load(): Promise<unknown>;
  /** With `expect` only the first of several readers opens the epoch. */
  rotate(expect?: number): Promise<Fields>;
  /** Who lacks the key of the present epoch, or of the given one: older homeservers answer for the present one. */
  missing(epoch?: number): Promise<readonly string[]>;
  /** The homeserver keeps wrapped keys, and opens none. */
  grant(grants: readonly KeyGrant[]): Promise<Fields>;
}

export interface KeyCircles {
  /** Null: the whole room. */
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
