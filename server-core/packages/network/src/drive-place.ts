/**
 * A drive's own word for where it is. Its node hands it on; no other node can claim the drive without one, and its zone
 * stays what its operator said.
 */
import { isSignedText, signText } from './signature.ts';

export interface DrivePlace {
  /** In lower case, as `nodeId`. */
  driveId: string;
  nodeId: string;
  zone: string;
  /** By the drive's own clock, and later than in each of its words before: it is compared with nothing else. */
  at: number;
}

const placeText = ({ driveId, nodeId, zone, at }: DrivePlace): string =>
  `tarvesk/drive-place/v1|${driveId}|${nodeId}|${at}|${zone}`;

export const signDrivePlace = (driveKey: Uint8Array, place: DrivePlace): string =>
  signText(driveKey, placeText(place));

/** `word` is what came with the drive's record: its time and signature. Gives the time of a word that holds, else 0. */
export function placeSignedAt(place: Omit<DrivePlace, 'at'>, word: unknown): number {
  const { at, sig } = Object(word) as { at?: unknown; sig?: unknown };
  if (typeof at !== 'number' || !(at > 0) || typeof sig !== 'string') return 0;
  return isSignedText(place.driveId, sig, placeText({ ...place, at })) ? at : 0;
}

/** Where a drive was last found. */
export interface DriveHome {
  readonly nodeId: string;
  /** The time of its word; 0 without one, as from workers that give none. */
  readonly signedAt: number;
  readonly seen: number;
}

/** By then the copies of an absent drive have been made anew: whoever claims it can't make lost ones look whole. */
const FORGOTTEN_MS = 24 * 60 * 60 * 1000;

const isForgotten = (home: DriveHome | undefined, now: number): boolean =>
  !home || Math.abs(now - home.seen) > FORGOTTEN_MS;

/** 0 for a drive that gives no word, or was away for so long that nobody waits for it. */
export const lastWordOf = (home: DriveHome | undefined, now: number): number =>
  home && !isForgotten(home, now) ? home.signedAt : 0;

/** Where the drive is after a node has claimed it. Nothing for a claim to another's drive without a newer word of that drive. */
export function homeAfter(known: DriveHome | undefined, claim: DriveHome): DriveHome | undefined {
  const word = lastWordOf(known, claim.seen);
  const mayBe = isForgotten(known, claim.seen) || known?.nodeId === claim.nodeId || claim.signedAt > word;
  return mayBe ? { ...claim, signedAt: Math.max(claim.signedAt, word) } : undefined;
}
