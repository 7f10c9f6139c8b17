/** The keys that sign the provider's tokens. They stay the same, since sites remember them. */
import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import { rnd } from '../secrets.ts';

export type Algorithm = 'RS256' | 'ES256';

export interface SigningKey {
  readonly kid: string;
  readonly key: KeyObject;
}

export type SigningKeys = Readonly<Record<Algorithm, SigningKey>>;

interface KeyFile {
  rsa: { kid: string; pem: string };
  ec: { kid: string; pem: string };
  at: number;
}

function newKeyFile(now: number): KeyFile {
  const pem = (key: KeyObject) => key.export({ type: 'pkcs8', format: 'pem' }).toString();
  return {
    rsa: { kid: `rs-${rnd(6)}`, pem: pem(generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey) },
    ec: { kid: `es-${rnd(6)}`, pem: pem(generateKeyPairSync('ec', { namedCurve: 'P-256' }).privateKey) },
    at: now,
  };
}

function signingKey(value: unknown, type: string): SigningKey {
  const { kid, pem } = fieldsOf(value);
  const key = createPrivateKey(String(pem));
  if (typeof kid !== 'string' || key.asymmetricKeyType !== type) throw new Error('не тот ключ');
  return { kid, key };
}

const decode = (file: unknown): SigningKeys => ({
  RS256: signingKey(fieldsOf(file).rsa, 'rsa'),
  ES256: signingKey(fieldsOf(file).ec, 'ec'),
});

/** Undefined when there is no file. A broken one is renamed, so that nobody overwrites it. */
function readKept(file: string, now: number, log: (line: string) => void): SigningKeys | undefined {
  const text = readIfPresent(file);
  if (text === undefined) return undefined;
  try {
    return decode(parseJson(text));
  } catch (error) {
    const aside = `${file}.broken-${now}`;
    renameSync(file, aside);
    log(`⚠ ключи входа испорчены (${errorMessage(error)}), прежний файл: ${aside}`);
    return undefined;
  }
}

/**
 * Loads the keys, or makes new ones. A file that can't be read now may be whole: it stays, and new keys serve until the next
 * start.
 */
export function loadKeys(file: string, now: number, log: (line: string) => void): SigningKeys {
  let fresh: KeyFile | undefined;
  try {
    const kept = readKept(file, now, log);
    if (kept) return kept;
    fresh = newKeyFile(now);
    mkdirSync(dirname(file), { recursive: true });
    writeFileAtomic(file, JSON.stringify(fresh), 0o600);
  } catch (error) {
    log(`⚠ ключи входа только до перезапуска: ${errorMessage(error)}`);
  }
  return decode(fresh ?? newKeyFile(now));
}

/** The public keys, by which sites check tokens. */
export const publicJwks = (keys: SigningKeys) => ({
  keys: (['RS256', 'ES256'] as const).map((alg) => ({
    ...createPublicKey(keys[alg].key).export({ format: 'jwk' }),
    kid: keys[alg].kid,
    use: 'sig',
    alg,
  })),
});
