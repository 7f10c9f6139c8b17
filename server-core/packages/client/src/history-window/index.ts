/** A timeline that scrolls through any number of messages. */
export { captureAnchor, restoreAnchor, type ScrollAnchor } from './anchor.ts';
export { LoadedRanges, type PageRequest, type SavedRanges, type Slice } from './loaded-ranges.ts';
export {
  averageRowHeight,
  diffWindow,
  MAX_ROWS,
  MIN_ROWS,
  RECENTER_SCREENS,
  type RowWindow,
  recenterAnchor,
  rowsPerScreen,
  type VisibleRows,
  WINDOW_SCREENS,
  windowAround,
} from './window.ts';
