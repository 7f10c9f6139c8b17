/** The work by which a sender pays a node for storing a packet: he tries thousands of hashes, and the node checks one. */
import { utf8 } from '@tarvesk/crypto/bytes';
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { sha256 } from '@tarvesk/crypto/primitives';

export interface PowSearch {
  /** How many nonces are tried before the search fails. */
  limit?: number;
  /** The text of the error when no nonce is found. */
  failure?: string;
}

const DEFAULT_LIMIT = 10_000_000;
/** How many nonces are tried before the process does other work. They take a few milliseconds. */
const TRIES_A_TURN = 5000;

function leadingZeroBits(digest: Uint8Array): number {
  const zeros = digest.findIndex((byte) => byte !== 0);
  return zeros === -1 ? digest.length * 8 : zeros * 8 + Math.clz32(digest[zeros] ?? 0) - 24;
}

/** Whether the sender has done the work. His nonce is hashed as the text that he sent: "007" is not "7". */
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

/** Blocks the thread until a nonce is found. A program with other work uses `powSolveInTurns`. */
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

/** Finds a nonce in short steps, between which the process does its other work. */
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
