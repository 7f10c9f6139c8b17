/** Makes random names and secrets. */
import { createHash, randomBytes } from 'node:crypto';

export const b64u = (data: string | Uint8Array): string => Buffer.from(data).toString('base64url');

export const rnd = (bytes: number): string => randomBytes(bytes).toString('base64url');

export const sha256 = (text: string): Buffer => createHash('sha256').update(text).digest();

/** The form in which the database keeps a secret. */
export const sha = (text: string): string => sha256(text).toString('hex');
