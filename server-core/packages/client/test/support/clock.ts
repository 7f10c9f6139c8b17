/** For clients under a mocked clock: time passes in steps, and after each they do all that is due. */
import { createHook } from 'node:async_hooks';
import type { TestContext } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { isBusy } from './threads.ts';

const STEP_MS = 500;

/** Turns of the event loop that are to come. */
const turns = new Set<number>();
createHook({
  init: (id, type) => type === 'Immediate' && turns.add(id),
  after: (id) => void turns.delete(id),
}).enable();

/** Resolves when nothing moves any more before the clock does. */
export async function settled(): Promise<void> {
  do await turn();
  while (turns.size > 0 || isBusy());
}

export async function pass({ mock }: Pick<TestContext, 'mock'>, ms: number): Promise<void> {
  for (let left = ms; left > 0; left -= STEP_MS) {
    mock.timers.tick(Math.min(left, STEP_MS));
    await settled();
  }
}
