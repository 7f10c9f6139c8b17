/** The pairwise message cipher: a new key for each message, and a fresh key exchange at each change of direction. */
import { bytesEqual, bytesToHex, randomBytes, utf8 } from '../../bytes.ts';
import { type DhPair, newDhPair } from '../../identity/dh-pair.ts';
import { aeadOpen, aeadSeal, x25519Shared } from '../../primitives.ts';
import { kdfChainKey, kdfRootKey } from './kdf.ts';
import { loadState, type RatchetSessionState, saveState } from './state.ts';
import type { RatchetPacket } from './wire.ts';

/** The most messages that may be missing before the one that is opened. This bounds the work for a forged one. */
const MAX_SKIP = 1000;

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

const bytesToHexShort = (bytes: Uint8Array): string => bytesToHex(bytes.subarray(0, 8));
const keyId = (dh: Uint8Array, n: number): string => `${bytesToHexShort(dh)}:${n}`;

const open = (key: Uint8Array, { nonce, ciphertext }: RatchetPacket, aad?: Uint8Array): string =>
  decoder.decode(aeadOpen(key, nonce, ciphertext, aad));

function dropOldest(keys: Map<string, Uint8Array>, max: number): void {
  for (const id of keys.keys()) {
    if (keys.size <= max) return;
    keys.delete(id);
  }
}

export class RatchetSession {
  /**
   * How many used keys are kept. The homeserver may deliver a message twice before it is confirmed, and both must open.
   */
  static readonly RECENT_MAX = 64;
  static readonly SKIPPED_MAX = 300;

  /** This side's present key pair, and the peer's present public key. */
  DHs: DhPair | null = null;
  DHr: Uint8Array | null = null;
  RK: Uint8Array | null = null;
  /** The chain keys for sending and receiving, with the number of messages that each has carried. */
  CKs: Uint8Array | null = null;
  CKr: Uint8Array | null = null;
  Ns = 0;
  Nr = 0;
  /** How many messages the last sending chain had carried. */
  PN = 0;
  /**
   * Message keys by their ids, the oldest first: `skipped` for messages that have yet to come, `recent` for those opened last.
   */
  skipped = new Map<string, Uint8Array>();
  recent = new Map<string, Uint8Array>();

  static initiator(sk: Uint8Array, bobSignedPreKeyPub: Uint8Array): RatchetSession {
    const session = new RatchetSession();
    session.DHs = newDhPair();
    session.DHr = bobSignedPreKeyPub;
    const { rootKey, chainKey } = kdfRootKey(sk, x25519Shared(session.DHs.priv, bobSignedPreKeyPub));
    session.RK = rootKey;
    session.CKs = chainKey;
    return session;
  }

  /** Makes the session of the side that gets the first message. It can't encrypt before it has opened that message. */
  static responder(sk: Uint8Array, bobSignedPreKeyPair: DhPair): RatchetSession {
    const session = new RatchetSession();
    session.DHs = bobSignedPreKeyPair;
    session.RK = sk;
    return session;
  }

  static fromJSON(state: RatchetSessionState): RatchetSession {
    return Object.assign(new RatchetSession(), loadState(state));
  }

  serialize(): Required<RatchetSessionState> {
    return saveState(this);
  }

  encrypt(plaintext: string, associatedData?: Uint8Array): RatchetPacket {
    if (!this.DHs || !this.CKs) throw new Error('ratchet: no sending chain yet');
    const { messageKey, nextChainKey } = kdfChainKey(this.CKs);
    const nonce = randomBytes(12);
    const ciphertext = aeadSeal(messageKey, nonce, utf8(plaintext), associatedData);
    const header = { dh: this.DHs.pub, pn: this.PN, n: this.Ns };
    this.CKs = nextChainKey;
    this.Ns += 1;
    return { header, nonce, ciphertext };
  }

  /** Opens a message. If that fails, the session stays as it was. */
  decrypt(message: RatchetPacket, associatedData?: Uint8Array): string {
    const { DHs, DHr, RK, CKs, CKr, Ns, Nr, PN, skipped } = this;
    try {
      return (
        this._tryRecent(message, associatedData) ??
        this._trySkipped(message, associatedData) ??
        this._openNext(message, associatedData)
      );
    } catch (error) {
      Object.assign(this, { DHs, DHr, RK, CKs, CKr, Ns, Nr, PN, skipped });
      throw error;
    }
  }

  _tryRecent(message: RatchetPacket, aad?: Uint8Array): string | undefined {
    const key = this.recent.get(keyId(message.header.dh, message.header.n));
    return key && open(key, message, aad);
  }

  _trySkipped(message: RatchetPacket, aad?: Uint8Array): string | undefined {
    const id = keyId(message.header.dh, message.header.n);
    const key = this.skipped.get(id);
    if (!key) return undefined;
    const text = open(key, message, aad);
    this.skipped.delete(id);
    this._remember(id, key);
    return text;
  }

  _openNext(message: RatchetPacket, aad?: Uint8Array): string {
    const { header } = message;
    if (!this.DHr || !bytesEqual(this.DHr, header.dh)) {
      this._skipMessageKeys(header.pn);
      this._dhRatchet(header);
    }
    this._skipMessageKeys(header.n);
    if (!this.CKr) throw new Error('ratchet: no receiving chain yet');
    const { messageKey, nextChainKey } = kdfChainKey(this.CKr);
    const text = open(messageKey, message, aad);
    this.CKr = nextChainKey;
    this.Nr += 1;
    this._remember(keyId(header.dh, header.n), messageKey);
    return text;
  }

  _dhRatchet({ dh }: RatchetPacket['header']): void {
    if (!this.DHs || !this.RK) throw new Error('ratchet: the session was never set up');
    this.PN = this.Ns;
    this.Ns = 0;
    this.Nr = 0;
    this.DHr = dh;
    const receiving = kdfRootKey(this.RK, x25519Shared(this.DHs.priv, dh));
    this.CKr = receiving.chainKey;
    this.DHs = newDhPair();
    const sending = kdfRootKey(receiving.rootKey, x25519Shared(this.DHs.priv, dh));
    this.RK = sending.rootKey;
    this.CKs = sending.chainKey;
  }

  /** Stores the keys of the missing messages before number `until`. A value that isn't a number is refused. */
  _skipMessageKeys(until: number): void {
    if (!this.CKr || !this.DHr) return;
    if (typeof until !== 'number' || !(until <= this.Nr + MAX_SKIP))
      throw new Error('too many skipped messages');
    if (this.Nr >= until) return;
    // The map is copied, so that after a failure the old one is still there.
    this.skipped = new Map(this.skipped);
    while (this.Nr < until) {
      const { messageKey, nextChainKey } = kdfChainKey(this.CKr);
      this.skipped.set(keyId(this.DHr, this.Nr), messageKey);
      this.CKr = nextChainKey;
      this.Nr += 1;
    }
    dropOldest(this.skipped, RatchetSession.SKIPPED_MAX);
  }

  _remember(id: string, messageKey: Uint8Array): void {
    this.recent.set(id, messageKey);
    dropOldest(this.recent, RatchetSession.RECENT_MAX);
  }
}
