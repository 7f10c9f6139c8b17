/** What every failed request to the homeserver raises. */
import { codeOfStatus, type ErrorCode, errorMessage, isErrorCode } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';

export class RequestError extends Error {
  override readonly name = 'RequestError';
  readonly code: ErrorCode;
  /** Absent when nothing was answered: the device is offline or the time ran out. */
  status?: number;
  /** The time-out that expired, ms. */
  timeout?: number;
  deletedAt?: unknown;
  diedOn?: unknown;
  sec?: unknown;
  /** When a device that is too new may do this. */
  availableAt?: unknown;
  /** The root that an ended account has left behind. */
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

/** Without the homeserver's own text the message ends with the status: an old homeserver shows as ": 404". */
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

/** What to tell the user: every failure has a code. */
export function errorCode(error: unknown): ErrorCode {
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  return isErrorCode(code) ? code : 'failed';
}

/** For answers that tell of a failure instead of raising it. */
export const told = (error: unknown): { error: string; code: ErrorCode } => ({
  error: errorMessage(error),
  code: errorCode(error),
});
