/** Paths on the homeserver that several features use. */
import { AppError } from '@tarvesk/basics';
import { CLIENT, isUserId, withQuery } from '@tarvesk/wire';

export const CONFIG_PATH = `${CLIENT}config`;
export const AUTH_UPGRADE_PATH = `${CLIENT}auth-upgrade`;
export const SEND_PATH = `${CLIENT}send`;
export const EDIT_PATH = `${CLIENT}edit`;
export const INBOX_PATH = `${CLIENT}inbox`;
export const DELETE_CHAT_PATH = `${CLIENT}conversation/delete`;
export const HISTORY_PATH = `${CLIENT}history`;

/**
 * The path that gives a user's keys. Anything but a user id is refused, so that a homeserver can't have keys stored under
 * another kind of name.
 */
function keysOf(route: string, userId: string): string {
  if (!isUserId(userId)) throw new AppError(`Не имя пользователя: ${userId}`, { code: 'bad-name' });
  return withQuery(CLIENT + route, { userId });
}

export const bundlePath = (userId: string): string => keysOf('bundle', userId);
export const registryPath = (userId: string): string => keysOf('devices', userId);
