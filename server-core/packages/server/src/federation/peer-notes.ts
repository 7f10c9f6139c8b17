/**
 * Notes about other homeservers that are kept for a while, by their domains. Anybody can invent domains, so their
 * number is limited.
 */
import { BoundedMap } from '@tarvesk/basics';

const MAX_PEERS = 10_000;

export const peerNotes = <Note = true>(ttlMs: number, now: () => number) =>
  new BoundedMap<string, Note>({ max: MAX_PEERS, ttlMs, now });
