/**
 * What a coordinator tells the holders of its chunks: who it is, for whom it keeps the chunk, and on which drives. With
 * that they can go on without it, and know whose word counts when a copy is to be deleted.
 */
import { cutOr, fieldsOf, listOf, parseJson } from '@tarvesk/basics';
import { isSignedText } from '@tarvesk/network';
import type { Attribution } from '../records/attribution.ts';
import type { DriveHubOptions } from '../state.ts';
import { type FleetCandidate, isDriveId } from '../types.ts';

export interface Note {
  /** The coordinator's node id. */
  readonly node: string;
  readonly owners: readonly string[];
  readonly drives: readonly string[];
  readonly at: number;
  /** The network that a note came from whose coordinator the registry doesn't know. Its holder adds it. */
  readonly by?: string | undefined;
  /** All its owners have given the chunk back since. Its holder adds it, for the day when the coordinator is gone. */
  readonly isFree?: boolean | undefined;
}

/** Also bounds how long an overheard order to delete could be repeated. */
const VALID_MS = 10 * 60 * 1000;
const MAX_OWNERS = 16;
/** With them the whole note still fits into `MAX_NOTE`. */
const OWNERS_BYTES = 3500;
/** Stands for those that don't fit. Nobody can sign for it, so the chunk is never taken for given up by all. */
const FURTHER_OWNERS = '?';
const MAX_DRIVES = 32;
const MAX_NOTE = 8192;

type Purpose = 'keep' | 'delete';

const signedText = (purpose: Purpose, chunkId: string, payload: string): string =>
  `tarvesk/drive-note/v1|${purpose}|${chunkId}|${payload}`;

/**
 * Fits into a header. Older holders know the coordinator by its `endpoint` only: without it they would count it as lost
 * after a day, and delete its copies at another node's word.
 */
export function writeNote(
  sign: (text: string) => string,
  purpose: Purpose,
  chunkId: string,
  note: Note & { readonly endpoint: string },
): string {
  const owners = fitting(note.owners);
  const payload = Buffer.from(JSON.stringify({ ...note, owners })).toString('base64url');
  return `${payload}.${sign(signedText(purpose, chunkId, payload))}`;
}

/** Anybody can put a chunk for names of his own making: without a bound the note would be none, and protect nothing. */
function fitting(owners: readonly string[]): readonly string[] {
  let bytes = 0;
  const end = owners.findIndex((owner, at) => {
    bytes += Buffer.byteLength(JSON.stringify(owner)) + 1;
    return bytes > OWNERS_BYTES || (at === MAX_OWNERS - 1 && owners.length > MAX_OWNERS);
  });
  return end < 0 ? owners : [...owners.slice(0, end), FURTHER_OWNERS];
}

/** Writes this node's notes to the holders of its chunks. */
export function createNotary(
  { nodeId: node, publicUrl: endpoint, sign }: Pick<DriveHubOptions, 'nodeId' | 'publicUrl' | 'sign'>,
  attribution: Pick<Attribution, 'ownersOf'>,
) {
  return {
    /** For the holders of a copy, if any is at another node; `all` are those that have one or get one. */
    keep(chunkId: string, all: readonly Pick<FleetCandidate, 'id' | 'local'>[]): string {
      if (all.every(({ local }) => local)) return '';
      const [owners, drives] = [attribution.ownersOf(chunkId), all.map(({ id }) => id)];
      return writeNote(sign, 'keep', chunkId, { node, endpoint, owners, drives, at: Date.now() });
    },
    /** Proves that the coordinator itself gives up the copy on this drive: whoever gets the order could else pass it on. */
    drop: (chunkId: string, drive: string): string =>
      writeNote(sign, 'delete', chunkId, { node, endpoint, owners: [], drives: [drive], at: Date.now() }),
  };
}

/** Nothing for a note that is missing, old, or not by the node that it names. */
export function readNote(text: unknown, purpose: Purpose, chunkId: string): Note | undefined {
  if (typeof text !== 'string' || text.length > MAX_NOTE) return undefined;
  const [payload = '', signature = ''] = text.split('.');
  const note = fieldsOf(parseJson(Buffer.from(payload, 'base64url').toString()));
  const node = cutOr(note.node, 64, '');
  const at = Number(note.at);
  if (!(Math.abs(Date.now() - at) < VALID_MS)) return undefined;
  if (!isSignedText(node, signature, signedText(purpose, chunkId.toLowerCase(), payload))) return undefined;
  const drives = listOf(note.drives).filter(isDriveId).slice(0, MAX_DRIVES);
  const owners = listOf(note.owners).filter((owner) => typeof owner === 'string');
  return { node, owners: owners.slice(0, MAX_OWNERS), drives, at };
}
