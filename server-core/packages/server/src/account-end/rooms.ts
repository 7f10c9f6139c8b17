/** Hands on the rooms of somebody whose account ends. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage, inParallel, within } from '@tarvesk/basics';
import { asText, fieldsOf, homeOf, textsOf } from '@tarvesk/wire';
import { addParticipant, isBanned, isParticipant } from '../rooms/index.ts';
import type { AccountEndNeeds, LeavePlan, RoomOutcome } from './types.ts';

/** The most rooms on other servers that are handed on. Each takes up to three requests. */
const MAX_REMOTE_ROOMS = 500;
/** How long all rooms on other servers may take together. Otherwise a silent server would keep the account alive. */
const LEAVE_WITHIN_MS = 60_000;
const SERVERS_AT_ONCE = 8;
/** How often the server tries to hand on a room. An heir may leave just then, or the user may get another room. */
const TRIES = 3;

/** Reads the list of rooms on other servers that the user's client has sent. */
export const readRemoteRooms = (sent: unknown): string[] =>
  textsOf(sent)
    .filter((id) => id.startsWith('!'))
    .slice(0, MAX_REMOTE_ROOMS);

interface RoomHandoverNeeds extends AccountEndNeeds {
  /** Whether a user can't inherit rooms, since his account has ended or is about to. */
  isGone(userId: string): boolean;
}

interface Participants {
  admins?: unknown;
  moderators?: unknown;
  members?: unknown;
  subscribers?: unknown;
  banned?: unknown;
}

/**
 * Finds a room's next owner: the user whom the owner has named, if he takes part in the room, or the participant with
 * the highest role.
 */
function heirOfRoom(
  room: Participants,
  leaving: string,
  wish: string | undefined,
  isGone: (userId: string) => boolean,
): string | null {
  const out = new Set([leaving, ...textsOf(room.banned)]);
  const pool = [room.admins, room.moderators, room.members, room.subscribers]
    .flatMap((list) => textsOf(list))
    .filter((userId) => !out.has(userId));
  if (wish && pool.includes(wish) && !isGone(wish)) return wish;
  return pool.find((userId) => !isGone(userId)) ?? null;
}

export function createRoomHandover({ store, storage, rooms, isGone, now }: RoomHandoverNeeds) {
  /**
   * Runs a room operation in the user's name, and gives the data of the answer. Throws when the operation is refused.
   */
  async function operate(op: string, me: string, params: { roomId: string; newOwner?: string }) {
    const { status, data } = await rooms.clientRoomOp(op, me, params);
    if (status === 200) return fieldsOf(data);
    throw new Error(asText(fieldsOf(data).error) || `${op}: ${status}`);
  }

  async function leaveLocalRoom(
    userId: string,
    roomId: string,
    plan: LeavePlan,
  ): Promise<RoomOutcome | null> {
    const room = store.getRoom(roomId);
    if (!room) return null;
    let owner: string | null = null;
    if (room.owner === userId) {
      const wish = plan.wish(roomId);
      if (wish && plan.mayJoin && !isGone(wish) && !isBanned(room, wish) && !isParticipant(room, wish)) {
        store.saveRoom(addParticipant(room, wish));
        // The invitation tells the heir's devices of the room, also when he lives on another homeserver.
        await rooms.clientRoomOp('invite', userId, { roomId, userId: wish });
      }
      owner = heirOfRoom(room, userId, wish, isGone);
      if (!owner) {
        if (plan.stays) return null;
        store.deleteRoom(roomId);
        void storage.removeOfChat(roomId, now());
        return { roomId, deleted: true };
      }
      await operate('transfer', userId, { roomId, newOwner: owner });
    }
    if (!plan.stays) await operate('leave', userId, { roomId });
    return owner ? { roomId, owner } : null;
  }

  async function leaveRemoteRoom(userId: string, roomId: string, plan: LeavePlan): Promise<RoomOutcome> {
    const view = await operate('get', userId, { roomId });
    const newOwner = view.owner === userId && heirOfRoom(view, userId, plan.wish(roomId), isGone);
    // The user leaves also when the room's server refuses the new owner.
    if (newOwner) await rooms.clientRoomOp('transfer', userId, { roomId, newOwner });
    if (!plan.stays) await operate('leave', userId, { roomId });
    return { roomId, left: true };
  }

  /** Calls `leave` for one room after the other until `isOver`, and adds what became of each room to `outcomes`. */
  async function each(
    roomIds: Iterable<string>,
    leave: (roomId: string) => Promise<RoomOutcome | null>,
    outcomes: RoomOutcome[] = [],
    isOver: () => boolean = () => false,
  ): Promise<RoomOutcome[]> {
    for (const roomId of roomIds) {
      if (isOver()) break;
      // A failure in one room doesn't keep the user in the next ones.
      const outcome = await leave(roomId).catch((error: unknown) => ({ roomId, error: errorMessage(error) }));
      if (outcome) outcomes.push(outcome);
      await nextTurn();
    }
    return outcomes;
  }

  return {
    /** Hands on and leaves the rooms of this server; one that nobody can inherit is deleted. */
    async leaveLocal(userId: string, plan: LeavePlan): Promise<RoomOutcome[]> {
      const outcomes = new Map<string, RoomOutcome>();
      const tries = new Map<string, number>();
      const left = () =>
        [...new Set([...(plan.stays ? [] : store.roomIdsOf(userId)), ...store.roomsOwnedBy(userId)])].filter(
          (roomId) => (tries.get(roomId) ?? 0) < TRIES,
        );
      for (let rooms = left(); rooms.length > 0; rooms = left()) {
        for (const roomId of rooms) tries.set(roomId, (tries.get(roomId) ?? 0) + 1);
        const now = await each(rooms, (roomId) => leaveLocalRoom(userId, roomId, plan));
        for (const outcome of now) outcomes.set(outcome.roomId, outcome);
      }
      return [...outcomes.values()];
    },

    /** Hands on and leaves the rooms of other servers. These are never deleted. */
    async leaveRemote(userId: string, roomIds: readonly string[], plan: LeavePlan): Promise<RoomOutcome[]> {
      const known = new Set([...roomIds, ...store.awayRoomsOf(userId)]);
      const remote = readRemoteRooms([...known]).filter((id) => !rooms.isRoomLocal(id));
      const byServer = Map.groupBy(remote, homeOf);
      const outcomes: RoomOutcome[] = [];
      let isOver = false;
      const leave = (roomId: string) => leaveRemoteRoom(userId, roomId, plan);
      const leaveServer = (ids: string[]) => each(ids, leave, outcomes, () => isOver);
      await within(LEAVE_WITHIN_MS, inParallel([...byServer.values()], SERVERS_AT_ONCE, leaveServer));
      isOver = true;
      const told = new Set(outcomes.map(({ roomId }) => roomId));
      const late = remote.filter((roomId) => !told.has(roomId));
      return [...outcomes, ...late.map((roomId) => ({ roomId, error: 'сервер комнаты не ответил вовремя' }))];
    },
  };
}

export type RoomHandover = ReturnType<typeof createRoomHandover>;
