/**
 * The event loop is shared out like the disk: by owner, and the heaviest waits. Whatever reads or decides asks for a turn
 * before each of its pieces, and has it at once while there is time for all.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTurns, type Owner } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

/** A text passes several turns of the event loop on its way, and each may take so long. */
const WORK_MS = 2;
/** Then so many are left to everything else, since the runtime takes in one new connection in each; */
const TURNS_BETWEEN = 16;
/** but no more than so many times as long as the work took, or a busy server would answer no question. */
const REST = 3;

function createLine(): (owner: Owner) => Promise<void> {
  // Each waits on a connection of its own, and those are bounded; whoever has closed his has nothing left to do.
  const inTurn = createTurns({ places: 1, byTime: true });
  let workedMs = 0;
  return (owner) =>
    new Promise((goOn) => {
      void inTurn(owner, async () => {
        const startedAt = performance.now();
        goOn();
        // A tick comes after all that promises have to do.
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

/** Resolves when it is the owner's turn. It lasts until he waits for something else. */
export const turnOf = createLine();

const ofAddresses = createLine();

/**
 * Behind an address may be a school or another homeserver: it waits for other addresses only, not for a crowd of users. Each
 * kind of question has a line of its own there: whoever asks much of one kind keeps nobody from signing in.
 */
export const turnOfAddress = (address: string, kind = ''): Promise<void> =>
  ofAddresses([...networkOf(address), kind]);

/**
 * Telling people what happens in a room waits for no crowd that reads, nor do they wait for it. Somebody may have thousands of
 * rooms, so the owner is whose they are, and then the room.
 */
export const turnOfRoom = createLine();

/** What is read of a room once for all who open it. The owner is the same: neither he nor his room waits for a crowd. */
export const turnOfRoomReading = createLine();

/** In each turn of the event loop, of which somebody alone gets a quarter: a thousand of them would hold up the others. */
const inShortTurn = createTurns({ places: 128, isLong: true });

let next: Promise<void> | undefined;
/** The same for all who ask in this one. */
function theNextTurn(): Promise<void> {
  next ??= nextTurn().then(() => {
    next = undefined;
  });
  return next;
}

/** Every request begins with it, and mostly at once. */
export const shortTurnOf = (owner: Owner): Promise<void> =>
  new Promise((goOn) => {
    void inShortTurn(owner, () => {
      goOn();
      return theNextTurn();
    });
  });
