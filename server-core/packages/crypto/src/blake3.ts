/** BLAKE3 with its usual 32 bytes, by which the network names what it stores. */
import { blake3 as nobleBlake3 } from '@noble/hashes/blake3.js';

export const blake3 = (data: Uint8Array): Uint8Array => nobleBlake3(data);
