/**
 * Notes that travel with copies. A coordinator, the node that keeps up a chunk's copies, names itself, the owners and
 * the drives. By the note another node can take over later, and knows who may order a deletion.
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
  /**
   * True once all owners have given the chunk back. The node that got the note sets this, and deletes the chunk if the
   * coordinator is gone.
   */
  readonly isFree?: boolean | undefined;
}

/** How long a note is valid. After that, an eavesdropper can no longer repeat an order to delete. */
const VALID_MS = 10 * 60 * 1000;
const MAX_DRIVES = 32;
const MAX_NOTE = 8192;

type Purpose = 'keep' | 'delete';

const signedText = (purpose: Purpose, chunkId: string, payload: string): string =>
  `tarvesk/drive-note/v1|${purpose}|${chunkId}|${payload}`;

/**
 * Writes a note as text for a header. Older nodes know a coordinator by its `endpoint` only. Without it they would take
 * the coordinator for lost, and let others delete its copies.
 */
export function writeNote(
  sign: (text: string) => string,
  purpose: Purpose,
  chunkId: string,
  note: Note & { readonly endpoint: string },
): string {
  const payload = Buffer.from(JSON.stringify(note)).toString('base64url');
  return `${payload}.${sign(signedText(purpose, chunkId, payload))}`;
}

/** Writes the notes that this node sends with copies of its chunks. */
export function createNotary(
  { nodeId: node, publicUrl: endpoint, sign }: Pick<DriveHubOptions, 'nodeId' | 'publicUrl' | 'sign'>,
  attribution: Pick<Attribution, 'ownersOf'>,
) {
  return {
    /** The note for all drives that have or get a copy. Empty when all of them are connected to this node. */
    keep(chunkId: string, all: readonly Pick<FleetCandidate, 'id' | 'local'>[]): string {
      if (all.every(({ local }) => local)) return '';
      const [owners, drives] = [attribution.ownersOf(chunkId), all.map(({ id }) => id)];
      return writeNote(sign, 'keep', chunkId, { node, endpoint, owners, drives, at: Date.now() });
    },
    /** The order to delete the copy on one drive. It names the drive, so that nobody can use it for other copies. */
    drop: (chunkId: string, drive: string): string =>
      writeNote(sign, 'delete', chunkId, { node, endpoint, owners: [], drives: [drive], at: Date.now() }),
  };
}

/** Reads a note. Undefined when it is missing, old, or not signed by the node that it names. */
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
  return { node, owners, drives, at };
}
