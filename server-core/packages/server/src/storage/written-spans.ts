/** Which bytes of an upload have arrived: its parts come in any order, and a hole would read as zeros. */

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
