/** The error of every failed request to the homeserver. */
import { codeOfStatus, type ErrorCode, errorMessage, isErrorCode } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';

export class RequestError extends Error {
  override readonly name = 'RequestError';
  readonly code: ErrorCode;
  /** The HTTP status. Absent when no answer came: the device is offline, or the time ran out. */
  status?: number;
  /** How long was waited, in ms, if the time ran out. */
  timeout?: number;
  deletedAt?: unknown;
  diedOn?: unknown;
  sec?: unknown;
  /** When the homeserver will allow the request. New devices and new recovery phrases have to wait for a day. */
  availableAt?: unknown;
  /** The root key of a deleted account. What it has signed can still be checked. */
  pgpPublicKey?: unknown;

  constructor(message: string, code: ErrorCode, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

export const timeoutError = (timeout: number): RequestError =>
  Object.assign(new RequestError('Сервер не ответил вовремя', 'timeout'), { timeout });

export const offline = (cause: unknown): RequestError =>
  new RequestError(errorMessage(cause), 'offline', cause);

const COPIED = ['deletedAt', 'diedOn', 'sec', 'availableAt', 'pgpPublicKey'] as const;

/**
 * The error for a refused request. Without a text of the homeserver, the message ends with the status, such as ": 404": a
 * homeserver too old for the request is known by that.
 */
export function refusal(path: string, status: number, reply: Fields): RequestError {
  const text = typeof reply.error === 'string' && reply.error ? reply.error : `${path}: ${status}`;
  const code = isErrorCode(reply.code) ? reply.code : codeOfStatus(status);
  const error = Object.assign(new RequestError(text, code), { status });
  for (const field of COPIED) if (reply[field] !== undefined) Object.assign(error, { [field]: reply[field] });
  return error;
}

export const codeOf = (error: unknown): ErrorCode | undefined =>
  error instanceof RequestError ? error.code : undefined;
export const statusOf = (error: unknown): number | undefined =>
  error instanceof RequestError ? error.status : undefined;

/** The code of any error, for the user's app. Errors that have none count as "failed". */
export function errorCode(error: unknown): ErrorCode {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return isErrorCode(code) ? code : 'failed';
}

/** The error as two fields of a result, for functions that report a failure and don't throw it. */
export const told = (error: unknown): { error: string; code: ErrorCode } => ({
  error: errorMessage(error),
  code: errorCode(error),
});
