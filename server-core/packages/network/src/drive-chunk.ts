/** The id and the largest size of a chunk on the distributed drive. */
import { blake3 } from '@tarvesk/crypto/blake3';
import { bytesToHex } from '@tarvesk/crypto/bytes';

/** Nodes take and give no more than this: a chunk of 8 MB, and 4 KB for what surrounds it on the wire. */
export const MAX_CHUNK_BYTES = 8 * 1024 * 1024 + 4096;

export const chunkIdOf = (bytes: Uint8Array): string => bytesToHex(blake3(bytes));
