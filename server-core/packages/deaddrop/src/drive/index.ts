export { maskAddr, ownerHash } from '@tarvesk/network';
export type { DriveHealthDocument } from './health.ts';
export { DriveHub } from './hub.ts';
export { DRIVE_WS_PATH, type DriveAccess, drivePart } from './routes.ts';
export type { DriveHubOptions } from './state.ts';
