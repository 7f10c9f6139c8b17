/** Keeps what the user sees in its place while older pages come in above it. */
import { clamp } from './window.ts';

export interface ScrollAnchor {
  readonly id: unknown;
  /** Pixels from the top of the viewport. */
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

/** Where the anchor is now; when its item is gone, what stands in its place. */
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
