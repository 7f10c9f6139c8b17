/** The result of a measurement: its figure beside the floor of the same run. */
export interface BenchRow {
  name: string;
  unit: string;
  value: number;
  floor: number;
  /** The figure divided by the floor. `aim` is the bound that it should keep. */
  ratio: number;
  aim?: string;
}

type Figures = number | readonly number[];

/** Compares a figure with its floor round by round, since the speed of a shared machine changes between rounds. */
export function beside(name: string, unit: string, value: Figures, floor: Figures, aim?: string): BenchRow {
  const [values, floors] = [[value].flat(), [floor].flat()];
  const ratio = median(values.map((figure, round) => figure / (floors[round] ?? floors[0] ?? 0)));
  return { name, unit, value: median(values), floor: median(floors), ratio, ...(aim && { aim }) };
}

/** Runs all works in each round, so that a busy machine slows them alike. Returns the figures of each work by round. */
export async function inTurn<Name extends string>(
  rounds: number,
  works: Readonly<Record<Name, () => number | Promise<number>>>,
  warmUps = 0,
): Promise<Record<Name, number[]>> {
  const names = Object.keys(works) as Name[];
  const figures = Object.fromEntries(names.map((name) => [name, []])) as unknown as Record<Name, number[]>;
  for (let round = -warmUps; round < rounds; round++)
    for (const name of names) {
      const figure = await works[name]();
      if (round >= 0) figures[name].push(figure);
    }
  return figures;
}

export async function millisecondsOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** How many things a second are done by a work that does `many` of them. */
export const perSecond = async (many: number, work: () => unknown): Promise<number> =>
  (many * 1000) / (await millisecondsOf(work));

export const percentile = (values: readonly number[], share: number): number =>
  [...values].sort((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * share))] ?? 0;

export const median = (values: readonly number[]): number => percentile(values, 0.5);
