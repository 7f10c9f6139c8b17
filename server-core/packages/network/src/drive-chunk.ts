/** Chunks of the distributed drive, as their owners, homeservers and nodes know them. */
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex } from '@tarvesk/crypto/bytes';

/** A chunk and what surrounds it on the wire: what nodes take and give. */
export const MAX_CHUNK_BYTES = 8 * 1024 * 1024 + 4096;

export const chunkIdOf = (bytes: Uint8Array): string => bytesToHex(blake3(bytes));
