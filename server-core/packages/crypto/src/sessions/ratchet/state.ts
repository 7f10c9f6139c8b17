/** The saved form of a ratchet session. It holds private keys in clear. */
import { bytesToHex, hexToBytesStrict } from '../../bytes.ts';
import type { RatchetSession } from './session.ts';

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

export const saveState = (session: RatchetSession): Required<RatchetSessionState> => ({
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

export const loadState = (state: RatchetSessionState): Partial<RatchetSession> => ({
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
