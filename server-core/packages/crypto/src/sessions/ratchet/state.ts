/** What a ratchet session remembers, and its saved form: it holds private keys in clear. */
import { bytesToHex, hexToBytesStrict } from '../../bytes.ts';
import type { DhPair } from '../../identity/dh-pair.ts';

export interface RatchetFields {
  /** Own current key pair, and the peer's current public key. */
  DHs: DhPair | null;
  DHr: Uint8Array | null;
  RK: Uint8Array | null;
  /** Sending and receiving chain keys, with the number of messages each has carried. */
  CKs: Uint8Array | null;
  CKr: Uint8Array | null;
  Ns: number;
  Nr: number;
  /** Length of the sending chain before the current one. */
  PN: number;
  /** Message keys by message-key id, oldest first: those still owed, and those used last. */
  skipped: Map<string, Uint8Array>;
  recent: Map<string, Uint8Array>;
}

export interface RatchetSessionState {
  DHs: { priv: string; pub: string } | null;
  DHr: string | null;
  RK: string | null;
  CKs: string | null;
  CKr: string | null;
  Ns: number;
  Nr: number;
  PN: number;
  skipped?: Record<string, string>;
  /** Missing in states saved before repeated messages could be opened. */
  recent?: Record<string, string>;
}

const hexOrNull = (bytes: Uint8Array | null): string | null => bytes && bytesToHex(bytes);
const bytesOrNull = (hex: string | null): Uint8Array | null => (hex === null ? null : hexToBytesStrict(hex));

const saveKeys = (keys: Map<string, Uint8Array>): Record<string, string> =>
  Object.fromEntries(Array.from(keys, ([id, key]) => [id, bytesToHex(key)]));
const loadKeys = (keys: Record<string, string> = {}): Map<string, Uint8Array> =>
  new Map(Object.entries(keys).map(([id, key]) => [id, hexToBytesStrict(key)]));

export const saveState = (session: RatchetFields): Required<RatchetSessionState> => ({
  DHs: session.DHs && { priv: bytesToHex(session.DHs.priv), pub: bytesToHex(session.DHs.pub) },
  DHr: hexOrNull(session.DHr),
  RK: hexOrNull(session.RK),
  CKs: hexOrNull(session.CKs),
  CKr: hexOrNull(session.CKr),
  Ns: session.Ns,
  Nr: session.Nr,
  PN: session.PN,
  skipped: saveKeys(session.skipped),
  recent: saveKeys(session.recent),
});

export const loadState = (state: RatchetSessionState): RatchetFields => ({
  DHs: state.DHs && { priv: hexToBytesStrict(state.DHs.priv), pub: hexToBytesStrict(state.DHs.pub) },
  DHr: bytesOrNull(state.DHr),
  RK: bytesOrNull(state.RK),
  CKs: bytesOrNull(state.CKs),
  CKr: bytesOrNull(state.CKr),
  Ns: state.Ns,
  Nr: state.Nr,
  PN: state.PN,
  skipped: loadKeys(state.skipped),
  recent: loadKeys(state.recent),
});
