/** For clients under a mocked clock: time passes in steps, and after each they do all that is due. */
import { createHook } from 'node:async_hooks';
import type { TestContext } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';

const STEP_MS = 500;

/** Turns of the event loop that are to come. */
const turns = new Set<number>();
createHook({
  init: (id, type) => type === 'Immediate' && turns.add(id),
  after: (id) => void turns.delete(id),
}).enable();

/** Threads make and check signatures. */
let jobs = 0;
for (const name of ['digest', 'sign', 'verify'] as const) {
  const work: (...args: never[]) => Promise<unknown> = crypto.subtle[name];
  const counted = (...args: never[]) => {
    jobs++;
    return work.apply(crypto.subtle, args).finally(() => jobs--);
  };
  Object.assign(crypto.subtle, { [name]: counted });
}

/** Resolves when nothing moves any more before the clock does. */
export async function settled(): Promise<void> {
  do await turn();
  while (turns.size + jobs > 0);
}

export async function pass({ mock }: Pick<TestContext, 'mock'>, ms: number): Promise<void> {
  for (let left = ms; left > 0; left -= STEP_MS) {
    mock.timers.tick(Math.min(left, STEP_MS));
    await settled();
  }
}
