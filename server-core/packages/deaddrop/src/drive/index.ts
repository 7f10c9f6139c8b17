export { maskAddr, ownerHash } from '@tarvesk/network';
export { createDriveHub, type DriveHub } from './hub.ts';
export { DRIVE_WS_PATH, drivePart } from './routes.ts';
export type { DriveHubOptions } from './state.ts';
