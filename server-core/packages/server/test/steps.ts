/** Runs work that comes in steps to its end and adds up what they give. */
export const total = (steps: Iterable<number>): number => [...steps].reduce((sum, count) => sum + count, 0);
