/** OpenPGP operations over armored texts. */
import {
  createMessage,
  decrypt,
  encrypt,
  enums,
  generateKey,
  readKey,
  readMessage,
  readPrivateKey,
  readSignature,
  sign,
  verify,
} from 'openpgp';
import { b64uToBytes } from '../base64.ts';
import { bytesToHex, utf8 } from '../bytes.ts';
import { sha256 } from '../primitives.ts';

export interface PgpKeyPair {
  readonly privateKey: string;
  readonly publicKey: string;
}

/** The largest message that is unpacked. A stranger may pack gigabytes into some hundred kilobytes. */
const MAX_UNPACKED_BYTES = 2 * 1024 * 1024;

/** The longest armored key or signature that is read. The OpenPGP library works for seconds on each megabyte. */
const MAX_ARMORED = 65_536;

const ofUsualLength = (armored: string): string => {
  if (armored.length > MAX_ARMORED) throw new Error('слишком длинный ключ или подпись');
  return armored;
};

/** Reads another user's key. It must be of the kind that all accounts have: an RSA key could take minutes to check. */
async function readPeerKey(armoredKey: string) {
  const key = await readKey({ armoredKey: ofUsualLength(armoredKey) });
  const kinds = key.getKeys().map(({ keyPacket }) => keyPacket.algorithm);
  if (`${kinds}` !== `${[enums.publicKey.eddsaLegacy, enums.publicKey.ecdh]}`)
    throw new Error('ключ, которым никто не пользуется');
  return key;
}

/** The date of a signature. It is never before the key was made: the library refuses keys from the future. */
const notBefore = (created: Date): Date => new Date(Math.max(Date.now(), created.getTime()));

/** Makes the account's key pair. Its user id has the display name, and as a comment the federated user id. */
export async function newPgpKeyPair(name: string, userId: string): Promise<PgpKeyPair> {
  const { privateKey, publicKey } = await generateKey({
    type: 'ecc',
    curve: 'curve25519Legacy',
    userIDs: [{ name, comment: userId }],
  });
  return { privateKey, publicKey };
}

/** The fingerprint of a key's exact text. A key that was read and written again would have another one. */
export const fingerprintOf = (armoredPublicKey: string): string =>
  bytesToHex(sha256(utf8(armoredPublicKey)).subarray(0, 16));

/**
 * When an armored public key was made, in ms. A damaged key counts as newer than all others. The time stands in the
 * first packet, after its tag, length and version.
 */
export function keyMadeAt(armored: string): number {
  const start = /\r?\n\r?\n([A-Za-z0-9+/]{16})/.exec(armored)?.[1];
  if (!start) return Number.POSITIVE_INFINITY;
  const bytes = b64uToBytes(start);
  const [tag = 0, length = 0] = bytes;
  const oldLengthBytes = 1 << (tag & 3);
  const newLengthBytes = length < 192 ? 1 : 2;
  return 1000 * new DataView(bytes.buffer).getUint32(2 + (tag & 0x40 ? newLengthBytes : oldLengthBytes));
}

/** Whether the first armored public key is older than the second. Every device comes to the same answer. */
export function isOlderKey(one: string, other: string): boolean {
  const [at, otherAt] = [keyMadeAt(one), keyMadeAt(other)];
  return at === otherAt ? one < other : at < otherAt;
}

/** An armored detached signature over the bytes. */
export async function pgpSign(armoredPrivateKey: string, data: Uint8Array): Promise<string> {
  const signingKeys = await readPrivateKey({ armoredKey: armoredPrivateKey });
  return sign({
    message: await createMessage({ binary: data }),
    signingKeys,
    detached: true,
    date: notBefore(signingKeys.getCreationTime()),
  });
}

/** Whether the first signature in `armoredSignature` is valid. Throws when the key or the signature can't be read. */
export async function pgpVerify(
  armoredPublicKey: string,
  data: Uint8Array,
  armoredSignature: string,
): Promise<boolean> {
  const signature = await readSignature({ armoredSignature: ofUsualLength(armoredSignature) });
  signature.packets.splice(1);
  const { signatures } = await verify({
    message: await createMessage({ binary: data }),
    signature,
    verificationKeys: await readPeerKey(armoredPublicKey),
    // The date is not checked, as the signer's clock may run ahead of ours.
    date: null,
  });
  return signatures[0]?.verified.catch(() => false) ?? false;
}

export async function pgpEncrypt(armoredRecipientPublicKey: string, plaintext: string): Promise<string> {
  return encrypt({
    message: await createMessage({ text: plaintext }),
    encryptionKeys: await readPeerKey(armoredRecipientPublicKey),
    // @ts-expect-error No time check, as above; the library's types allow this only for verifying.
    date: null,
  });
}

export async function pgpDecrypt(armoredPrivateKey: string, armoredCiphertext: string): Promise<string> {
  const { data } = await decrypt({
    message: await readMessage({ armoredMessage: armoredCiphertext }),
    decryptionKeys: await readPrivateKey({ armoredKey: armoredPrivateKey }),
    config: { maxDecompressedMessageSize: MAX_UNPACKED_BYTES },
  });
  return data;
}
