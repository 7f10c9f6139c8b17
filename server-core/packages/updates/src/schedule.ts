/** How often homeservers and nodes look for a new release. */
import { MINUTE_MS } from '@tarvesk/basics';

/** Minutes between two checks. Each pause is drawn anew, so that installations don't come to the mirrors together. */
const PAUSE = { least: 60, most: 120 };

export const PAUSE_TEXT = `${PAUSE.least}–${PAUSE.most} мин`;

export const nextPause = (): number =>
  PAUSE.least * MINUTE_MS + Math.floor(Math.random() * (PAUSE.most - PAUSE.least) * MINUTE_MS);
