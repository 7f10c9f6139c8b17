/** What every failed request to the homeserver raises. */
import type { Fields } from '@tarvesk/wire';

export class RequestError extends Error {
  override readonly name = 'RequestError';
  /** Absent when nothing was answered: the device is offline or the time ran out. */
  status?: number;
  code?: string;
  /** The time-out that expired, ms. */
  timeout?: number;
  deletedAt?: unknown;
  diedOn?: unknown;
  sec?: unknown;
  /** The root that an ended account has left behind. */
  pgpPublicKey?: unknown;
}

export const timeoutError = (timeout: number): RequestError =>
  Object.assign(new RequestError('Сервер не ответил вовремя'), { code: 'timeout', timeout });

const COPIED = ['code', 'deletedAt', 'diedOn', 'sec', 'pgpPublicKey'] as const;

/** Without the homeserver's own text the message ends with the status: an old homeserver shows as ": 404". */
export function refusal(path: string, status: number, reply: Fields): RequestError {
  const text = typeof reply.error === 'string' && reply.error ? reply.error : `${path}: ${status}`;
  const error = Object.assign(new RequestError(text), { status });
  for (const field of COPIED) if (reply[field] !== undefined) Object.assign(error, { [field]: reply[field] });
  return error;
}

/** The homeserver's code on a refusal, which decides what a caller tries next. */
export const codeOf = (error: unknown): string | undefined =>
  error instanceof RequestError ? error.code : undefined;
export const statusOf = (error: unknown): number | undefined =>
  error instanceof RequestError ? error.status : undefined;
