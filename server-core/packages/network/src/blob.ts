/** How a sealed packet is named, where it waits, and how its recipient confirms it. */
import { DAY_MS } from '@tarvesk/basics';
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex, hexToBytesStrict, isHex64, utf8 } from '@tarvesk/crypto/bytes';
import { hkdf } from '@tarvesk/crypto/primitives';
import { isSignedText, signText } from './signature.ts';

const MAILBOX_SALT = utf8('tarvesk/deaddrop/mailbox/v1');
const MAILBOX_BYTES = 16;
/**
 * The mailbox for homeservers' public records is computed from this text instead of a recipient's key. So everybody can
 * find it.
 */
const EVERYBODY = utf8('tarvesk/deaddrop/directory/pub');

export const msgIdOf = (blob: Uint8Array): string => bytesToHex(blake3(blob));

export const isMsgId = isHex64;

/** How long a packet waits on nodes for its recipient, unless its sender names another time. */
export const PACKET_LIFE_MS = 7 * DAY_MS;

/** A packet as it is handed to a node. */
export interface Drop {
  msgId: string;
  mailbox: string;
  epoch: number;
  expiry: number;
  /** The nonce of the proof of work, if the node asks for one. */
  pow?: string | undefined;
  blob: Uint8Array;
}

export const putRequest = ({ msgId, mailbox, epoch, expiry, pow, blob }: Drop) => ({
  path: '/dd/put',
  method: 'PUT',
  headers: {
    'content-type': 'application/octet-stream',
    'x-dd-msgid': msgId,
    'x-dd-mailbox': mailbox,
    'x-dd-epoch': String(epoch),
    'x-dd-expiry': String(expiry),
    ...(pow !== undefined && { 'x-dd-pow': pow }),
  },
  body: blob,
});

/** The number of the day, which senders write on a packet. Each recipient has a new mailbox every day. */
export const curEpoch = (now = Date.now()): number => Math.floor(now / DAY_MS);

const mailboxFrom = (secret: Uint8Array, epoch: number): string =>
  bytesToHex(hkdf(secret, MAILBOX_SALT, `epoch:${epoch}`, MAILBOX_BYTES));

/** The mailbox of a recipient on one day, from his public signing key. Throws when the key is not hex. */
export const mailboxOf = (recipientEd: string, epoch: number): string =>
  mailboxFrom(hexToBytesStrict(recipientEd), epoch);

/** The mailbox in which homeservers leave their own records for each other. */
export const directoryMailbox = (epoch: number): string => mailboxFrom(EVERYBODY, epoch);

const ackText = (msgId: string): string => `tarvesk/dd/ack/v1:${msgId}`;

export const signAck = (recipientKey: Uint8Array, msgId: string): string =>
  signText(recipientKey, ackText(msgId));

export const verifyAck = (recipientEd: string, msgId: string, sig: string): boolean =>
  isSignedText(recipientEd, sig, ackText(msgId));
