/**
 * Remembers which bytes of an upload have arrived. Parts come in any order, and a missing one would be a gap of zeros
 * in the file.
 */

export class WrittenSpans {
  #spans: { start: number; end: number }[] = [];

  add(start: number, end: number): void {
    if (start >= end) return;
    const isApart = (span: { start: number; end: number }): boolean => span.end < start || span.start > end;
    const apart = this.#spans.filter(isApart);
    const touched = this.#spans.filter((span) => !isApart(span));
    const joined = {
      start: Math.min(start, ...touched.map((span) => span.start)),
      end: Math.max(end, ...touched.map((span) => span.end)),
    };
    this.#spans = [...apart, joined];
  }

  get bytes(): number {
    return this.#spans.reduce((total, { start, end }) => total + end - start, 0);
  }
}
