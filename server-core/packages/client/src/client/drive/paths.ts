import { CLIENT } from '@tarvesk/wire';

/** The homeserver's routes for the drive. */
export const DRIVE = `${CLIENT}drive/`;
