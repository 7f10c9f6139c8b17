/**
 * The calls on a relay. The connection of each participant is a leg of the call, and gets the frames of all other legs.
 */
import { asText, fieldsOf, type HeldPart, type Owner, parseJson } from '@tarvesk/basics';
import { holdMemory } from '@tarvesk/basics/memory';

export interface CallLeg<Frame> {
  /** The network that the leg comes from. */
  readonly owner: Owner;
  /**
   * Sends a frame. `taken` is called once the system has taken the frame over, so that it no longer takes up memory.
   */
  send(frame: Frame, taken: () => void): void;
  /** Ends the leg's connection at once. Frames that wait for it are lost. */
  drop(): void;
}

const MAX_JOIN_BYTES = 4096;
const MAX_CALL_ID = 64;
/**
 * While so many bytes wait for a slow leg, it gets no new frames. Late media is worthless, and would fill the memory.
 */
const SKIP_BYTES = 4 * 1024 * 1024;
/**
 * A leg that was silent for so long gives its place to a new one. A phone that changes networks joins again, and leaves
 * its old leg behind.
 */
const SILENT_MS = 5000;
/** The most frames that a leg may send in a second without being cut off. Voice and picture together need some 110. */
const FRAMES_A_SECOND = 2000;

/**
 * Reads a leg's first frame, which names its call and has a ticket. Null for any other frame. The ticket is not checked
 * here.
 */
export function readJoinFrame(bytes: Uint8Array) {
  if (bytes.length > MAX_JOIN_BYTES) return null;
  const { callId, ticket } = fieldsOf(parseJson(new TextDecoder().decode(bytes)));
  const id = callId ? asText(callId) : '';
  return id && id.length <= MAX_CALL_ID ? { callId: id, ticket } : null;
}

/** A leg's place in its call. */
interface Seat {
  readonly callId: string;
  readonly unsent: HeldPart;
  heardAt: number;
  /** Frames that the leg has sent in this second. */
  heard: number;
}

interface CallTableOptions {
  readonly maxLegs: number;
  readonly now?: (() => number) | undefined;
}

export function createCallTable<Leg extends CallLeg<Frame>, Frame extends { readonly length: number }>({
  maxLegs,
  now = () => performance.now(),
}: CallTableOptions) {
  const calls = new Map<string, Set<Leg>>();
  const joined = new Map<Leg, Seat>();

  function leave(leg: Leg): void {
    const seat = joined.get(leg);
    if (!seat) return;
    seat.unsent.end();
    joined.delete(leg);
    const legs = calls.get(seat.callId);
    legs?.delete(leg);
    if (legs?.size === 0) calls.delete(seat.callId);
  }

  /** Ends the leg that has been silent for longest. False when every leg has sent something a moment ago. */
  function makeRoom(legs: Iterable<Leg>): boolean {
    const heardAt = (leg: Leg) => joined.get(leg)?.heardAt ?? 0;
    const [silent] = [...legs].sort((a, b) => heardAt(a) - heardAt(b));
    if (!silent || now() - heardAt(silent) < SILENT_MS) return false;
    leave(silent);
    silent.drop();
    return true;
  }

  function hand(leg: Leg, frame: Frame): void {
    const seat = joined.get(leg);
    if (!seat) return;
    const { unsent } = seat;
    if (unsent.weight <= SKIP_BYTES) leg.send(frame, unsent.frame(frame.length));
  }

  return {
    /** The present calls by id. A call ends with its last leg. */
    calls: calls as ReadonlyMap<string, ReadonlySet<Leg>>,
    has: (leg: Leg) => joined.has(leg),
    /** Adds a leg to a call. False when the call is full. */
    join(callId: string, leg: Leg): boolean {
      const legs = calls.get(callId);
      if (legs && legs.size >= maxLegs && !makeRoom(legs)) return false;
      const seat: Seat = {
        callId,
        unsent: holdMemory('strangers', leg.owner, () => leg.drop()),
        heardAt: now(),
        heard: 0,
      };
      joined.set(leg, seat);
      const others = calls.get(callId);
      if (others) others.add(leg);
      else calls.set(callId, new Set([leg]));
      return true;
    },
    leave,
    forward(from: Leg, frame: Frame): void {
      const seat = joined.get(from);
      if (!seat) return;
      const heardAt = now();
      if (Math.floor(heardAt / 1000) > Math.floor(seat.heardAt / 1000)) seat.heard = 0;
      seat.heardAt = heardAt;
      if (++seat.heard > FRAMES_A_SECOND) {
        leave(from);
        from.drop();
        return;
      }
      for (const leg of calls.get(seat.callId) ?? []) if (leg !== from) hand(leg, frame);
    },
  };
}
