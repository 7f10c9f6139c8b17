/** Keeps the messages that the user sees in their place while older ones are added above them. */
import { clamp } from './window.ts';

export interface ScrollAnchor {
  readonly id: unknown;
  /** Pixels from the top of the visible area to the item. */
  readonly offset: number;
  readonly index: number;
}

type IdOf<T> = (item: T) => unknown;

const ownId = (item: unknown): unknown => (item as { readonly id?: unknown } | null | undefined)?.id;

export function captureAnchor<T>(
  items: readonly T[],
  visibleIndex?: number | null,
  offsetPx?: number | null,
  idOf: IdOf<T> = ownId,
): ScrollAnchor | null {
  if (items.length === 0) return null;
  const index = clamp(visibleIndex || 0, 0, items.length - 1);
  return { id: idOf(items[index] as T), offset: offsetPx || 0, index };
}

/** Finds the item of the anchor in the changed list, or the one that stands in its place when it is gone. */
export function restoreAnchor<T>(
  items: readonly T[],
  anchor: ScrollAnchor | null | undefined,
  idOf: IdOf<T> = ownId,
): { index: number; offset: number } | null {
  const last = items.length - 1;
  if (last < 0) return null;
  if (!anchor) return { index: last, offset: 0 };
  const found = items.findIndex((item) => idOf(item) === anchor.id);
  return { index: found < 0 ? clamp(anchor.index || 0, 0, last) : found, offset: anchor.offset || 0 };
}
