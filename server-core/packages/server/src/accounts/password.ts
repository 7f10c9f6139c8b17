/** Salted scrypt records of passwords and of the keys that clients derive from them. */
import { randomBytes, type ScryptOptions, scrypt, scryptSync, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { AppError, SHORTEST_PASSWORD } from '@tarvesk/basics';

/** What is stored in place of a password. Salt and hash are lower-case hex. */
export interface CredentialRecord {
  salt: string;
  hash: string;
}

/** A stored record as the database gives it. It may be damaged. */
type StoredCredential = { salt?: unknown; hash?: unknown } | null | undefined;

const COST: ScryptOptions = { N: 2 ** 14, r: 8, p: 1 };
const SALT_BYTES = 16;
const HASH_BYTES = 64;

const scryptAsync = promisify<string, Uint8Array, number, ScryptOptions, Buffer>(scrypt);

/**
 * Makes the record of a password. That blocks the event loop for about 100 ms, so nothing that serves a request may
 * call it.
 */
export function hashPassword(password: string): CredentialRecord {
  assertLongEnough(password);
  const salt = randomBytes(SALT_BYTES);
  return toRecord(salt, scryptSync(password, salt, HASH_BYTES, COST));
}

export async function hashPasswordAsync(password: unknown): Promise<CredentialRecord> {
  assertLongEnough(password);
  const salt = randomBytes(SALT_BYTES);
  return toRecord(salt, await scryptAsync(password, salt, HASH_BYTES, COST));
}

/**
 * Whether a password fits a record. The check blocks the event loop for about 100 ms, so nothing that serves a request
 * may call it.
 */
export function verifyPassword(password: string, record: StoredCredential): boolean {
  if (!isWhole(record)) return false;
  return matches(record, scryptSync(password, Buffer.from(record.salt, 'hex'), HASH_BYTES, COST));
}

export async function verifyPasswordAsync(password: unknown, record: StoredCredential): Promise<boolean> {
  if (typeof password !== 'string' || !isWhole(record)) return false;
  return matches(record, await scryptAsync(password, Buffer.from(record.salt, 'hex'), HASH_BYTES, COST));
}

export const isLongEnough = (password: unknown): password is string =>
  typeof password === 'string' && password.length >= SHORTEST_PASSWORD;

function assertLongEnough(password: unknown): asserts password is string {
  if (isLongEnough(password)) return;
  const text = `Пароль должен быть не короче ${SHORTEST_PASSWORD} символов`;
  throw new AppError(text, { status: 400, code: 'password-too-short' });
}

function isWhole(record: StoredCredential): record is CredentialRecord {
  return isFilledText(record?.salt) && isFilledText(record?.hash);
}

const isFilledText = (value: unknown): boolean => typeof value === 'string' && value !== '';

const toRecord = (salt: Buffer, hash: Buffer): CredentialRecord => ({
  salt: salt.toString('hex'),
  hash: hash.toString('hex'),
});

function matches({ hash }: CredentialRecord, computed: Buffer): boolean {
  const stored = Buffer.from(hash, 'hex');
  return stored.length === computed.length && timingSafeEqual(stored, computed);
}
