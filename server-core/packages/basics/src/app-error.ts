import type { ErrorCode } from './error-codes.ts';

/** The code of a failure. Those in capitals pass only between programs, and no user sees them. */
export type AnyCode = ErrorCode | Uppercase<string>;

/** A failure with a text for the user and, where a caller must act on it, a status and a code. */
export class AppError extends Error {
  readonly status: number | undefined;
  readonly code: AnyCode | undefined;
  /** Further fields of the answer that tells the caller of the failure, beside text and code. */
  readonly details: object | undefined;

  constructor(
    message: string,
    {
      status,
      code,
      details,
      cause,
    }: { status?: number; code?: AnyCode; details?: object; cause?: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'AppError';
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

/** The error for a request that is wrong, or that its sender may not make. */
export const refusal = (text: string, status = 400, code?: AnyCode): AppError =>
  new AppError(text, { status, code });

export const errorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);
