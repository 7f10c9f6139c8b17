/** Tells a device after each connect how far the rooms of its user have come. So the device finds what it missed. */
import { createTurns, senderOf, tryEach, within } from '@tarvesk/basics';
import { turnOf } from '@tarvesk/service/shared-loop';
import { FEDERATION, fieldsOf, isFields, listOf, numberOr, textsOf } from '@tarvesk/wire';
import { roomDomainOf } from '../federation/index.ts';
import type { RoomOpNeeds } from './context.ts';
import { createForwarding } from './forward.ts';

/** Numbers that grow with the room's journal. Older homeservers tell only the number of the newest post. */
export type RoomMark = readonly number[];

export interface RoomMarks {
  /** The rooms that the user is in. He isn't in a room that the device asked for and that stands in neither list. */
  readonly rooms: Record<string, RoomMark>;
  /** Rooms whose homeservers did not answer. */
  readonly silent: readonly string[];
}

const PATH = `${FEDERATION}room-marks`;
const MAX_ASKED = 500;
const MAX_OF_PEER = 2000;
/** Older homeservers are asked for each room singly, and for no more than this. Their other rooms count as silent. */
const MAX_SINGLE = 100;
const AT_ONCE = 10;
/** How many homeservers are asked at once. Strangers could add the user to rooms at thousands of silent ones. */
const HOMES = { places: 64, isLong: true };
const PATIENCE_MS = 5000;
/** Apps that don't send `all` wait less: many of them read only about rooms of this homeserver. */
const BRIEF_MS = 1000;
/** How many rooms are read before others are served. */
const ROOMS_A_TURN = 100;

/** What an older homeserver says when the user isn't in the room. Its other refusals don't mean that. */
const NOT_IN = ['Вы не участник', 'Комната не найдена'];

export function createRoomMarks({
  federation,
  rules,
  store,
}: Pick<RoomOpNeeds, 'federation' | 'rules' | 'store'>) {
  const forward = createForwarding(federation);

  /** The ids of the user's rooms here. An owner is in the room also after leaving the member list. */
  const roomsHere = (me: string) => new Set([...store.roomIdsOf(me), ...store.roomsOwnedBy(me)]);

  async function markOf(me: string, domain: string, roomId: string): Promise<RoomMark | null | undefined> {
    const onlyHead = { r: 1, ids: 1, limit: 1, afterR: Number.MAX_SAFE_INTEGER };
    const request = { op: 'channel-history', me, roomId, ...onlyHead };
    const { status, data } = await forward(domain, request, PATIENCE_MS);
    const { headR, error } = fieldsOf(data);
    if (status === 200 && typeof headR === 'number') return [headR];
    return NOT_IN.includes(String(error)) ? null : undefined;
  }

  /** Asks a homeserver for the user's rooms there, and gives each to `found`. Null: the user isn't in it. */
  async function askPeer(
    me: string,
    domain: string,
    roomIds: readonly string[],
    found: (roomId: string, mark: RoomMark | null) => void,
  ): Promise<void> {
    const answer = await federation.federationAsk(domain, PATH, { me, roomIds }, PATIENCE_MS, me);
    const { rooms } = fieldsOf(answer?.data);
    if (answer?.status === 200 && isFields(rooms)) {
      for (const id of roomIds)
        found(
          id,
          id in rooms
            ? listOf(rooms[id])
                .map((part) => numberOr(part, 0))
                .slice(0, 4)
            : null,
        );
    } else if (answer?.status === 404) {
      await tryEach(roomIds.slice(0, MAX_SINGLE), AT_ONCE, async (id) => {
        const mark = await markOf(me, domain, id);
        if (mark !== undefined) found(id, mark);
      });
    }
  }

  /** The marks of those rooms here that the user is in. */
  async function marksOf(me: string, roomIds: ReadonlySet<string>): Promise<Map<string, RoomMark>> {
    const ours = roomsHere(me);
    const marks = new Map<string, RoomMark>();
    for (const id of roomIds) {
      if (!ours.has(id)) continue;
      marks.set(id, store.roomMark(id));
      if (marks.size % ROOMS_A_TURN === 0) await turnOf([me]);
    }
    return marks;
  }

  return {
    /** Tells the homeserver of a user elsewhere how far his rooms here have come. */
    marksHere: async (me: string, roomIds: unknown): Promise<Record<string, RoomMark>> =>
      Object.fromEntries(await marksOf(me, new Set(textsOf(roomIds, MAX_OF_PEER)))),

    /** Gives the rooms that the device names, and with `all` true also those that this server knows the user to be in. */
    async roomMarks(me: string, { roomIds, all }: { roomIds?: unknown; all?: unknown }): Promise<RoomMarks> {
      // A group that its owner has left isn't among them: it is shown only while the owner's device still names it.
      const known = all ? [...store.roomIdsOf(me), ...store.awayRoomsOf(me)] : [];
      const asked = new Set([...textsOf(roomIds, MAX_ASKED), ...known]);
      const away = new Set([...asked].filter((id) => !rules.isOurDomain(roomDomainOf(id, rules.domain))));
      const rooms = await marksOf(me, asked.difference(away));
      const silent = new Set([...away].filter((id) => store.awayPlace(me, id) !== 'left'));
      const byHome = Map.groupBy(silent, (id) => roomDomainOf(id, rules.domain));
      const found = (id: string, mark: RoomMark | null): void => {
        silent.delete(id);
        if (store.awayPlace(me, id) === 'left') return;
        if (mark) rooms.set(id, mark);
        store.setAwayPlace(me, id, mark ? 'in' : null);
      };
      const inTurn = createTurns(HOMES);
      const asking = tryEach([...byHome], byHome.size, ([domain, ids]) =>
        inTurn(senderOf(domain), () => askPeer(me, domain, ids, found)),
      );
      // The device isn't kept waiting any longer for silent homeservers.
      await within(all === undefined ? BRIEF_MS : PATIENCE_MS, asking);
      return { rooms: Object.fromEntries(rooms), silent: [...silent] };
    },
  };
}
