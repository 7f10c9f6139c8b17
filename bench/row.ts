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

/** The figures of each work by round. They take turns, so that a busy machine slows them alike. */
export async function inTurn<Name extends string>(
  rounds: number,
  works: Readonly<Record<Name, () => number | Promise<number>>>,
): Promise<Record<Name, number[]>> {
  const figures = {} as Record<Name, number[]>;
  for (let round = 0; round < rounds; round++)
    for (const name of Object.keys(works) as Name[]) {
      figures[name] ??= [];
      figures[name].push(await works[name]());
    }
  return figures;
}

export const median = (values: readonly number[]): number =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

export const percentile = (values: readonly number[], share: number): number =>
  [...values].sort((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * share))] ?? 0;
