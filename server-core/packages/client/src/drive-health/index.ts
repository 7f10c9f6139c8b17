/** The state of the distributed drive, as clients, homeservers and storage programs show it. Works without a client object. */
export { maskAddr, ownerHash } from '@tarvesk/network';
export { cmpVer } from '../text/versions.ts';
export { type CollectOptions, collectDriveHealth, type NodeHealthRecord } from './collect.ts';
export {
  type DriveHealthSummary,
  type HealthIssue,
  type SummaryOptions,
  summarizeDriveHealth,
} from './summary.ts';
export {
  issueText,
  LEVEL_TEXT,
  type LocalizedSummary,
  localizeSummary,
  STATE_TEXT,
} from './texts.ts';
