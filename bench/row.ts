/** What every measurement gives: its figure beside the floor of the same run. */
export interface BenchRow {
  name: string;
  unit: string;
  value: number;
  floor: number;
  /** How the figure stands to the floor; `aim` is the bound we hold it to. */
  ratio: number;
  aim?: string;
}

export const beside = (name: string, unit: string, value: number, floor: number, aim?: string): BenchRow => ({
  name,
  unit,
  value,
  floor,
  ratio: value / floor,
  ...(aim && { aim }),
});

/** For what is measured in turn: compared round by round, since the speed of a shared machine changes between them. */
export const besideRounds = (
  name: string,
  unit: string,
  values: readonly number[],
  floors: readonly number[],
  aim?: string,
): BenchRow => ({
  ...beside(name, unit, median(values), median(floors), aim),
  ratio: median(values.map((value, round) => value / (floors[round] ?? 0))),
});

export const median = (values: readonly number[]): number =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

export const percentile = (values: readonly number[], share: number): number =>
  [...values].sort((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * share))] ?? 0;
