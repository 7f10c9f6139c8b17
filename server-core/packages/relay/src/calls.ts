/** The legs of calls that meet on a relay: who joins, who gives way, and which frames reach whom. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { asText, createTurns, fieldsOf, type HeldPart, type Owner, parseJson } from '@tarvesk/basics';
import { holdMemory } from '@tarvesk/basics/memory';

export interface CallLeg<Frame> {
  /** The network that the leg comes from. */
  readonly owner: Owner;
  /** `taken` is called once the system has taken the frame over. */
  send(frame: Frame, taken: () => void): void;
  /** Ends the leg's connection at once. Frames that wait for it are lost. */
  drop(): void;
}

const MAX_JOIN_BYTES = 4096;
const MAX_CALL_ID = 64;
/** Late media is worthless: a leg that lags this far behind loses frames instead of filling the memory. */
const SKIP_BYTES = 4 * 1024 * 1024;
/** A leg that was silent for so long gives its place to a new one: a phone that changed networks joins once more. */
const SILENT_MS = 5000;
/** A leg that sends more frames is cut off. Voice and picture together need some 110 a second. */
const FRAMES_A_SECOND = 4000;
/** Frames that are passed on in one turn of the event loop, some milliseconds. A hundred calls stay below it. */
const WRITES_AT_ONCE = 4096;
/** On a busy relay networks take turns: otherwise one with thousands of calls would silence all others. */
const LINE = { places: 512, isLong: true };
const FRAMES_A_TURN = 4;
/** Frames of one leg that wait for its turn. With more the oldest are dropped, since they would be heard too late. */
const MAX_WAITING = 200;

/** Reads a leg's first frame, which names its call. Null for any other. The relay's owner judges the ticket. */
export function readJoinFrame(bytes: Uint8Array) {
  if (bytes.length > MAX_JOIN_BYTES) return null;
  const { callId, ticket } = fieldsOf(parseJson(new TextDecoder().decode(bytes)));
  const id = callId ? asText(callId) : '';
  return id && id.length <= MAX_CALL_ID ? { callId: id, ticket } : null;
}

/** A leg's place in its call. */
interface Seat<Frame> {
  readonly callId: string;
  readonly unsent: HeldPart;
  heardAt: number;
  /** Frames that the leg has sent in this second. */
  heard: number;
  /** Frames that wait for the leg's turn. */
  readonly waiting: Frame[];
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
  const joined = new Map<Leg, Seat<Frame>>();
  const inTurn = createTurns(LINE);
  let leftAtOnce = WRITES_AT_ONCE;

  function leave(leg: Leg): void {
    const seat = joined.get(leg);
    if (!seat) return;
    seat.unsent.end();
    joined.delete(leg);
    const legs = calls.get(seat.callId);
    legs?.delete(leg);
    if (legs?.size === 0) calls.delete(seat.callId);
  }

  /** Ends the leg that has been silent for longest. False when all have been heard a moment ago. */
  function makeRoom(legs: Iterable<Leg>): boolean {
    const heardAt = (leg: Leg) => joined.get(leg)?.heardAt ?? 0;
    const [silent] = [...legs].sort((a, b) => heardAt(a) - heardAt(b));
    if (!silent || now() - heardAt(silent) < SILENT_MS) return false;
    leave(silent);
    silent.drop();
    return true;
  }

  function beginTurn(): void {
    leftAtOnce = WRITES_AT_ONCE;
  }

  function pass(from: Leg, seat: Seat<Frame>, frame: Frame): void {
    for (const leg of calls.get(seat.callId) ?? []) if (leg !== from) hand(leg, frame);
  }

  function hand(leg: Leg, frame: Frame): void {
    const seat = joined.get(leg);
    if (!seat) return;
    const { unsent } = seat;
    if (unsent.weight <= SKIP_BYTES) leg.send(frame, unsent.frame(frame.length));
  }

  function passInTurn(from: Leg, seat: Seat<Frame>): void {
    void inTurn(from.owner, async () => {
      if (joined.get(from) !== seat) return;
      for (const frame of seat.waiting.splice(0, FRAMES_A_TURN)) pass(from, seat, frame);
      if (seat.waiting.length > 0) passInTurn(from, seat);
      await nextTurn();
    });
  }

  return {
    /** Calls under way, by id. A call ends with its last leg. */
    calls: calls as ReadonlyMap<string, ReadonlySet<Leg>>,
    has: (leg: Leg) => joined.has(leg),
    /** False when the call is full. */
    join(callId: string, leg: Leg): boolean {
      const legs = calls.get(callId);
      if (legs && legs.size >= maxLegs && !makeRoom(legs)) return false;
      const seat: Seat<Frame> = {
        callId,
        unsent: holdMemory('strangers', leg.owner, () => leg.drop()),
        heardAt: now(),
        heard: 0,
        waiting: [],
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
      if (leftAtOnce === WRITES_AT_ONCE) setImmediate(beginTurn);
      if (leftAtOnce > 0 && seat.waiting.length === 0) {
        leftAtOnce -= calls.get(seat.callId)?.size ?? 1;
        pass(from, seat, frame);
        return;
      }
      if (seat.waiting.push(frame) === 1) passInTurn(from, seat);
      else if (seat.waiting.length > MAX_WAITING) seat.waiting.shift();
    },
  };
}
