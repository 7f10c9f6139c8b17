/** Addresses on the homeserver that more than one feature asks. */
import { CLIENT, withQuery } from '@tarvesk/wire';
export const CONFIG_PATH = `${CLIENT}config`;
export const AUTH_UPGRADE_PATH = `${CLIENT}auth-upgrade`;
export const SEND_PATH = `${CLIENT}send`;
export const EDIT_PATH = `${CLIENT}edit`;
export const INBOX_PATH = `${CLIENT}inbox`;
export const HISTORY_PATH = `${CLIENT}history`;

export const bundlePath = (userId: string): string => withQuery(`${CLIENT}bundle`, { userId });
export const registryPath = (userId: string): string => withQuery(`${CLIENT}devices`, { userId });
