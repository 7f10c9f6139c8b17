/**
 * What this device still has to do for others or for itself, such as keys to hand out. Each duty reads from the saved state
 * what is left, so it ends only when it is done. All are tried at each connect, and again after growing pauses while something
 * is left.
 */
import { joinedByName } from '@tarvesk/basics';
import { retries } from '../util/timers.ts';
import type { Connection } from './realtime/connection.ts';
import type { Client } from './types/client.ts';

/** Tries to do the duty. Resolves with how much is left. */
type Duty = (c: Client) => Promise<number>;

const DUTIES = {
  epochKeys: (c) => c.epoch.start(),
  keyBackup: (c) => c.epoch.storeBackup(),
  sharedKeys: (c) => c.epoch.shareOwed(),
  lostMessages: (c) => c.repair.askForLost(),
  requests: (c) => c.net.outbox.send(),
  roomKeys: (c) => c.rooms.askForKeys(),
  roomMessages: (c) => c.rooms.sendOwed(),
} satisfies Record<string, Duty>;

type DutyName = keyof typeof DUTIES;

export interface Duties {
  /** Tries the duty now. Resolves after this one try. */
  do(name: DutyName): Promise<void>;
  /** To be called when there is something new to do that can't be done at once. */
  doSoon(name: DutyName): void;
  /** Tries all duties now, and again until the connection ends. */
  start(): void;
}

const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 600_000;
const NAMES = Object.keys(DUTIES) as DutyName[];

export function duties(c: Client): { duties: Duties } {
  const run = joinedByName<void>();
  const lastLeft = new Map<DutyName, number>();
  const running = new Set<DutyName>();

  const newPauses = ({ after }: Connection) =>
    new Map(
      NAMES.map((name) => [name, retries(FIRST_RETRY_MS, LAST_RETRY_MS, () => c.duties.do(name), after)]),
    );
  const pauseOf = (name: DutyName) => c.link.connection.own(newPauses).get(name);

  async function attempt(name: DutyName): Promise<void> {
    pauseOf(name)?.stop();
    const before = lastLeft.get(name) ?? 0;
    running.add(name);
    const left = await DUTIES[name](c).catch(() => Math.max(before, 1));
    running.delete(name);
    lastLeft.set(name, left);
    const pause = pauseOf(name);
    if (left < before) pause?.reset();
    // After the end of the login nothing can be done. The next login connects anew, and tries all duties.
    if (left === 0 || c.net.isAuthLost) return;
    if (left > before) pause?.soon();
    else pause?.later();
  }

  return {
    duties: {
      do: (name) => run(name, () => attempt(name)),

      // A duty that is being tried plans its next try itself.
      doSoon: (name) => void (running.has(name) || pauseOf(name)?.soon()),

      start() {
        const doAll = (): void => {
          for (const name of NAMES) void c.duties.do(name);
        };
        doAll();
        c.link.connection.repeat(LAST_RETRY_MS, doAll);
      },
    },
  };
}
