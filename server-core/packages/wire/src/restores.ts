/** A homeserver that was put back to an older copy tells devices which time it has forgotten. */

/** From a copy to its restore. */
export type Gap = readonly [from: number, until: number];

/** Whether a restore has undone what was done at that time. Where the clock was behind the copy, the end isn't known yet. */
export const isInGap = (gaps: readonly Gap[], at: number): boolean =>
  gaps.some(([from, until]) => at > from && (at < until || until < from));
