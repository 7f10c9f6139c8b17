/**
 * Addresses that have let a request time out. They are asked last for a while, or each chunk would wait for them again.
 */
const SILENT_MS = 300_000;

export class SilentBases {
  readonly #until = new Map<string, number>();

  add(base: string): void {
    this.#until.set(base, Date.now() + SILENT_MS);
  }

  inOrder(bases: readonly string[]): string[] {
    const isSilent = (base: string): boolean => Date.now() < (this.#until.get(base) ?? 0);
    return [...bases.filter((base) => !isSilent(base)), ...bases.filter(isSilent)];
  }
}
