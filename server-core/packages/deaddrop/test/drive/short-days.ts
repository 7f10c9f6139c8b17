/** Loaded before a node (`node --import`): a coordinator counts as gone after a minute in place of a day. */
import { TIMING } from '../../src/drive/constants.ts';

Object.assign(TIMING, { COORDINATOR_LOST_MS: 60_000, INHERIT_MS: 20_000 });
