/**
 * Shares the event loop's time among its owners: users, networks and rooms. Long work is done in pieces, and each piece
 * waits for a turn. While there is time for all, a turn comes at once; else the owner who has had least time is first.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTurns, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

/** How long work goes on before it pauses. A message needs several turns of the event loop, and waits in each. */
const WORK_MS = 2;
/** How many turns the event loop makes for everything else in a pause. It accepts one new connection in each. */
const TURNS_BETWEEN = 16;
/** The longest pause, as a multiple of the work before it. With longer ones a busy server would answer nobody. */
const REST = 3;

function createLine(): (owner: Owner) => Promise<void> {
  // The line needs no limit of its own: each waiting request has a connection, and the number of those is limited.
  const inTurn = createTurns({ places: 1, byTime: true });
  let workedMs = 0;
  return (owner) =>
    new Promise((goOn) => {
      void inTurn(owner, async () => {
        const startedAt = performance.now();
        goOn();
        // The tick comes once all work that waited for this turn has stopped or waits for something else.
        await new Promise<void>((done) => process.nextTick(done));
        const endedAt = performance.now();
        workedMs += endedAt - startedAt;
        if (workedMs < WORK_MS) return;
        const restsUntil = endedAt + workedMs * REST;
        for (let turns = TURNS_BETWEEN; turns > 0 && performance.now() < restsUntil; turns--)
          await nextTurn();
        workedMs = 0;
      });
    });
}

/** Resolves when it is the owner's turn. The turn lasts until the work after it waits for something else. */
export const turnOf = createLine();

const ofAddresses = createLine();

/**
 * The turn of a caller who is not signed in. Such callers wait only for each other, not for users. A whole school may
 * share an address, so each `kind` of request counts by itself: a flood of one kind keeps nobody there from signing in.
 */
export const turnOfAddress = (address: string, kind = ''): Promise<void> =>
  ofAddresses([...networkOf(address), kind]);

/**
 * The turn for telling members what happens in their room. Readers of rooms wait in another line. The owner is the
 * room's owner and then the room, so that a user with thousands of rooms gets no more time than others.
 */
export const turnOfRoom = createLine();

/** The turn for reading something of a room once for all who open it. The owner is the same as for `turnOfRoom`. */
export const turnOfRoomReading = createLine();

/** How many requests begin in each turn of the event loop. A single owner has a quarter of the places at most. */
const inShortTurn = createTurns({ places: 128, isLong: true });

let next: Promise<void> | undefined;
/** The event loop's next turn. All requests that wait for it share one promise. */
function theNextTurn(): Promise<void> {
  next ??= nextTurn().then(() => {
    next = undefined;
  });
  return next;
}

/** Every request waits for this first. Mostly it begins at once. */
export const shortTurnOf = (owner: Owner): Promise<void> =>
  new Promise((goOn) => {
    void inShortTurn(owner, () => {
      goOn();
      return theNextTurn();
    });
  });
