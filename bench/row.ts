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

export const median = (values: readonly number[]): number =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? 0;

export const percentile = (values: readonly number[], share: number): number =>
  [...values].sort((a, b) => a - b)[Math.min(values.length - 1, Math.floor(values.length * share))] ?? 0;
