/** Remembers which parts of a chat's history the device holds without holes, and names the next page to ask the homeserver for. */

/** A part of the history without holes: the first and last position that it holds. */
export interface Slice {
  readonly from: number;
  readonly till: number;
}

export interface SavedRanges {
  readonly slices: readonly Slice[];
  readonly atStart: boolean;
  readonly atEnd: boolean;
}

/** Asks for messages before a position, after it, or for so many on each side of it. */
export type PageRequest =
  | { readonly before: number; readonly after?: undefined; readonly around?: undefined }
  | { readonly after: number; readonly before?: undefined; readonly around?: undefined }
  | { readonly around: number; readonly before: number; readonly after: number };

export class LoadedRanges {
  slices: Slice[] = [];
  /** The oldest slice reaches the beginning of the history. */
  atStart: boolean;
  /** The newest slice reaches up to the messages that arrive now. */
  atEnd: boolean;

  constructor(saved?: Partial<SavedRanges> | null) {
    for (const { from, till } of saved?.slices ?? []) this.add(from, till);
    this.atStart = Boolean(saved?.atStart);
    this.atEnd = Boolean(saved?.atEnd);
  }

  add(from: number, till: number): this {
    if (!Number.isFinite(from) || !Number.isFinite(till)) return this;
    let added: Slice = { from: Math.min(from, till), till: Math.max(from, till) };
    const apart: Slice[] = [];
    for (const slice of this.slices) {
      if (slice.till + 1 < added.from || slice.from - 1 > added.till) apart.push(slice);
      else added = { from: Math.min(added.from, slice.from), till: Math.max(added.till, slice.till) };
    }
    this.slices = [...apart, added].sort((a, b) => a.from - b.from);
    return this;
  }

  has(seq: number): boolean {
    return this.sliceOf(seq) !== null;
  }

  sliceOf(seq: number): Slice | null {
    return this.slices.find(({ from, till }) => from <= seq && seq <= till) ?? null;
  }

  covers(from: number, till: number): boolean {
    const slice = this.sliceOf(Math.min(from, till));
    return slice !== null && slice.till >= Math.max(from, till);
  }

  /** The request for the messages above a position; null when there are none. */
  olderRequest(seq: number): { before: number } | null {
    const slice = this.sliceOf(seq);
    if (!slice) return { before: seq };
    return this.atStart && slice === this.slices[0] ? null : { before: slice.from };
  }

  /** The request for the messages below a position; null when the device holds the newest. */
  newerRequest(seq: number): { after: number } | null {
    const slice = this.sliceOf(seq);
    if (!slice) return { after: seq };
    return this.atEnd && slice === this.slices.at(-1) ? null : { after: slice.till };
  }

  /** The hole in the history to which the user jumps. An end is null when the device has nothing beyond it. */
  gapAround(seq: number): { from: number | null; till: number | null } | null {
    if (this.has(seq)) return null;
    const below = this.slices.findLast(({ till }) => till < seq);
    const above = this.slices.find(({ from }) => from > seq);
    return { from: below ? below.till + 1 : null, till: above ? above.from - 1 : null };
  }

  /**
   * Notes which messages have come for a request. If they are fewer than asked for, an end of the history is reached.
   */
  applyPage(seqs: readonly unknown[], request: PageRequest | null | undefined, limit: number): this {
    const page = seqs
      .map(Number)
      .filter(Number.isFinite)
      .sort((a, b) => a - b);
    const [first, last] = [page[0], page.at(-1)];
    const full = page.length >= limit;
    if (!request) return this;
    if (request.around !== undefined) {
      const { around, before, after } = request;
      this.add(first ?? around, last ?? around);
      if (page.filter((seq) => seq < around).length < before) this.atStart = true;
      if (page.filter((seq) => seq > around).length < after) this.atEnd = true;
    } else if (request.before !== undefined) {
      const top = first ?? request.before;
      this.add(top, Math.max(top, request.before - 1));
      if (!full) this.atStart = true;
    } else if (request.after !== undefined) {
      const bottom = last ?? request.after;
      this.add(Math.min(request.after + 1, bottom), bottom);
      if (!full) this.atEnd = true;
    }
    return this;
  }

  toJSON(): SavedRanges {
    return { slices: this.slices.map((slice) => ({ ...slice })), atStart: this.atStart, atEnd: this.atEnd };
  }
}
