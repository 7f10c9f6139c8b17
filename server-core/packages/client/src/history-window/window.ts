/** Chooses which rows of a long timeline are drawn: a window around the message that the user looks at. */
export const WINDOW_SCREENS = 4;
/** The window moves once fewer screens than this are left between the visible rows and its edge. */
export const RECENTER_SCREENS = 2;
export const MIN_ROWS = 60;
export const MAX_ROWS = 4000;

/** Indexes of rows; `end` itself is not drawn. */
export interface RowWindow {
  readonly start: number;
  readonly end: number;
}

export interface VisibleRows {
  readonly first: number;
  readonly last?: number;
}

interface Screens {
  readonly screens?: number;
}

export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most));

export const rowsPerScreen = (viewportPx?: number, avgRowPx?: number): number =>
  Math.max(4, Math.ceil(Math.max(1, viewportPx || 0) / Math.max(8, avgRowPx || 0)));

export function averageRowHeight(heights: readonly unknown[], fallback = 64): number {
  const known = heights.map(Number).filter((height) => height > 0 && Number.isFinite(height));
  return known.length > 0 ? known.reduce((sum, height) => sum + height, 0) / known.length : fallback;
}

export function windowAround(
  total: number,
  anchor: number | null | undefined,
  rows: number,
  { screens = WINDOW_SCREENS }: Screens = {},
): RowWindow {
  if (!(total > 0)) return { start: 0, end: 0 };
  const half = clamp(Math.ceil(rows * screens), MIN_ROWS, MAX_ROWS);
  const middle = clamp(anchor || 0, 0, total - 1);
  // At the beginning or end of the timeline the window reaches further to the other side, and keeps its size.
  const size = Math.min(total, 2 * half + 1);
  const start = clamp(middle - half, 0, total - size);
  return { start, end: start + size };
}

/** The row to centre the window on again, or -1 while enough rows are left on both sides. */
export function recenterAnchor(
  win: RowWindow | null | undefined,
  visible: VisibleRows | null | undefined,
  rows: number,
  total: number,
  { screens = RECENTER_SCREENS }: Screens = {},
): number {
  if (!win || !visible || !(total > 0)) return -1;
  const guard = Math.max(4, Math.ceil(rows * screens));
  const first = Math.max(0, visible.first);
  const last = Math.max(first, visible.last ?? first);
  const nearTop = first - win.start < guard && win.start > 0;
  const nearBottom = win.end - 1 - last < guard && win.end < total;
  return nearTop || nearBottom ? clamp(Math.floor((first + last) / 2), 0, total - 1) : -1;
}

/** The indexes of rows that are in one window, but not in the other. */
function without(win: RowWindow, other: RowWindow): number[] {
  const indexes: number[] = [];
  for (let i = win.start; i < win.end; i++) if (i < other.start || i >= other.end) indexes.push(i);
  return indexes;
}

export function diffWindow(
  prev: RowWindow | null | undefined,
  next: RowWindow | null | undefined,
): { removed: number[]; added: number[] } {
  const nothing = { start: 0, end: 0 };
  const [before, after] = [prev ?? nothing, next ?? nothing];
  return { removed: without(before, after), added: without(after, before) };
}
