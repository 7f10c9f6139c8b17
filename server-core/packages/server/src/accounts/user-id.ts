/** Reading user ids of the form `name:domain`. */
import { AppError } from '@tarvesk/basics';

const DOMAIN = /^[a-z0-9.-]{1,253}$/;
const LOCAL_PART = /^[a-z0-9_.-]{1,64}$/;

const MALFORMED = 'userId должен быть вида user:domain (например alice:example.org)';
const BAD_LOCAL_PART = 'Недопустимое имя: разрешены a-z, 0-9, точка, дефис, подчёркивание';

const BAD_NAME = { status: 400, code: 'bad-name' } as const;

interface UserId {
  localpart: string;
  domain: string;
}

export function parseUserId(userId: unknown): UserId {
  // An id with a second colon is refused, since it could pass for the account with which it begins.
  const [localpart, domain, ...rest] = typeof userId === 'string' ? userId.split(':') : [];
  if (localpart === undefined || domain === undefined || rest.length > 0 || !DOMAIN.test(domain)) {
    throw new AppError(MALFORMED, BAD_NAME);
  }
  if (!LOCAL_PART.test(localpart)) throw new AppError(BAD_LOCAL_PART, BAD_NAME);
  return { localpart, domain };
}
