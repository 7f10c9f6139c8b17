/** What a sender pays a node for storing a packet: hashes, of which the node checks one. */
import { utf8 } from '@tarvesk/crypto/bytes';
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { sha256 } from '@tarvesk/crypto/primitives';

export interface PowSearch {
  /** How many nonces are tried. */
  limit?: number;
  /** The text of the error when none of them fits. */
  failure?: string;
}

const DEFAULT_LIMIT = 10_000_000;
/** A few milliseconds of work. */
const TRIES_A_TURN = 5000;

function leadingZeroBits(digest: Uint8Array): number {
  const zeros = digest.findIndex((byte) => byte !== 0);
  return zeros === -1 ? digest.length * 8 : zeros * 8 + Math.clz32(digest[zeros] ?? 0) - 24;
}

/** The nonce counts as the text that was sent: "007" is not "7". */
export function powVerify(msgId: string, nonce: unknown, bits: number | undefined): boolean {
  if (!bits || bits < 0) return true;
  if (typeof nonce !== 'string' && typeof nonce !== 'number') return false;
  return leadingZeroBits(sha256(utf8(`tarvesk/dd/pow/v1:${msgId}:${nonce}`))) >= bits;
}

function firstFit(msgId: string, bits: number | undefined, from: number, to: number): string | undefined {
  for (let nonce = from; nonce < to; nonce++) if (powVerify(msgId, nonce, bits)) return String(nonce);
  return undefined;
}

const notFound = (limit: number, failure = `pow: не найден nonce за ${limit} попыток`) => new Error(failure);

/** Keeps the thread until it has a nonce; a program with other work uses `powSolveInTurns`. */
export function powSolve(
  msgId: string,
  bits: number | undefined,
  { limit = DEFAULT_LIMIT, failure }: PowSearch = {},
): string {
  if (!bits || bits < 0) return '0';
  const nonce = firstFit(msgId, bits, 0, limit);
  if (nonce === undefined) throw notFound(limit, failure);
  return nonce;
}

/** The same nonce, found while everything else in the process goes on. */
export async function powSolveInTurns(
  msgId: string,
  bits: number | undefined,
  { limit = DEFAULT_LIMIT, failure }: PowSearch = {},
): Promise<string> {
  if (!bits || bits < 0) return '0';
  for (let from = 0; from < limit; from += TRIES_A_TURN) {
    const nonce = firstFit(msgId, bits, from, Math.min(limit, from + TRIES_A_TURN));
    if (nonce !== undefined) return nonce;
    await nextTurn();
  }
  throw notFound(limit, failure);
}
