/** What is noted of other homeservers for a while, by their domains: anybody can invent any number of them. */
import { BoundedMap } from '@tarvesk/basics';

const MAX_PEERS = 10_000;

export const peerNotes = <Note = true>(ttlMs: number, now: () => number) =>
  new BoundedMap<string, Note>({ max: MAX_PEERS, ttlMs, now });
