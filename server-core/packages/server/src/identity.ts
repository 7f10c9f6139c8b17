/** The server's long-term keys. Other homeservers, cluster peers and the group registry know the server by them. */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { AppError, errorMessage } from '@tarvesk/basics';
import { bytesToHex, hexToBytesStrict, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Sign, x25519Pair } from '@tarvesk/crypto/primitives';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';

export interface ServerIdentity {
  readonly edPriv: Uint8Array;
  readonly edPub: Uint8Array;
  readonly edPubHex: string;
  readonly xPriv: Uint8Array;
  readonly xPub: Uint8Array;
  readonly xPubHex: string;
}

/** The names of the keys, in the order in which the file has them. */
const MEMBERS = ['edPriv', 'edPub', 'xPriv', 'xPub'] as const;
type IdentityFile = Record<(typeof MEMBERS)[number], string>;

export const identityFileIn = (folder: string): string => join(folder, 'server-identity.json');

function readIdentityFile(path: string): IdentityFile | null {
  const text = readIfPresent(path);
  return text === undefined ? null : (JSON.parse(text) as IdentityFile);
}

function decode(file: IdentityFile): ServerIdentity {
  const bytes = (member: keyof IdentityFile): Uint8Array => {
    if (!file[member]) throw new Error(`нет ключа ${member}`);
    return hexToBytesStrict(file[member]);
  };
  return {
    edPriv: bytes('edPriv'),
    edPub: bytes('edPub'),
    edPubHex: file.edPub,
    xPriv: bytes('xPriv'),
    xPub: bytes('xPub'),
    xPubHex: file.xPub,
  };
}

/** Whether a text has all keys of a server, as the file with the keys does. */
export function isIdentityText(text: string): boolean {
  try {
    return decode(JSON.parse(text) as IdentityFile).edPub.length > 0;
  } catch {
    return false;
  }
}

function createIdentityFile(path: string | null): IdentityFile {
  const [ed, x] = [ed25519Pair(), x25519Pair()];
  const file: IdentityFile = {
    edPriv: bytesToHex(ed.privateKey),
    edPub: bytesToHex(ed.publicKey),
    xPriv: bytesToHex(x.privateKey),
    xPub: bytesToHex(x.publicKey),
  };
  if (path === null) return file;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileAtomic(path, JSON.stringify(file, null, 2), 0o600);
  return file;
}

/**
 * Loads the server's keys, or makes them at the first start. A damaged file stops the start: with new keys, other
 * homeservers would not recognise this one. Without a path the keys are not saved.
 */
export function loadServerIdentity(path: string | null): ServerIdentity {
  try {
    return decode((path !== null && readIdentityFile(path)) || createIdentityFile(path));
  } catch (cause) {
    throw new AppError(`Ключи сервера ${path}: ${errorMessage(cause)}`, { cause });
  }
}

/** The keys as their file holds them, for a backup. */
export const identityText = (identity: ServerIdentity): string =>
  JSON.stringify(
    Object.fromEntries(MEMBERS.map((member) => [member, bytesToHex(identity[member])])),
    null,
    2,
  );

export const publicKeys = (identity: ServerIdentity) => ({ ed: identity.edPubHex, x: identity.xPubHex });

export const signStatsReport = (identity: ServerIdentity, message: string): string =>
  bytesToHex(ed25519Sign(identity.edPriv, utf8(message)));
