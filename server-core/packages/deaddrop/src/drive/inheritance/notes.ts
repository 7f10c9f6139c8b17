/**
 * What a coordinator tells the holders of its chunks: who it is, for whom it keeps the chunk, and on which drives. With
 * that they can go on without it, and know whose word counts when a copy is to be deleted.
 */
import { isSignedText } from '@tarvesk/network';
import type { Attribution } from '../records/attribution.ts';
import type { DriveHubOptions } from '../state.ts';
import { type FleetCandidate, isDriveId, textOf } from '../types.ts';

export interface Note {
  /** The coordinator's node id. */
  readonly node: string;
  readonly owners: readonly string[];
  readonly drives: readonly string[];
  readonly at: number;
  /** The network that a note came from whose coordinator the registry doesn't know. Its holder adds it. */
  readonly by?: string | undefined;
}

/** Also bounds how long an overheard order to delete could be repeated. */
const VALID_MS = 10 * 60 * 1000;
const MAX_OWNERS = 16;
/** An account id; the whole note must fit into a header. */
const MAX_OWNER = 320;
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
  const owners = note.owners.filter(({ length }) => length <= MAX_OWNER).slice(0, MAX_OWNERS);
  const payload = Buffer.from(JSON.stringify({ ...note, owners })).toString('base64url');
  return `${payload}.${sign(signedText(purpose, chunkId, payload))}`;
}

/** Writes this node's notes to the holders of its chunks. */
export function createNotary(
  { nodeId: node, publicUrl: endpoint, sign }: Pick<DriveHubOptions, 'nodeId' | 'publicUrl' | 'sign'>,
  attribution: Attribution,
) {
  return {
    /** For the holders of a copy, if any is at another node; `all` are those that have one or get one. */
    keep(chunkId: string, all: readonly FleetCandidate[]): string {
      if (all.every(({ local }) => local)) return '';
      const [owners, drives] = [attribution.ownersOf(chunkId), all.map(({ id }) => id)];
      return writeNote(sign, 'keep', chunkId, { node, endpoint, owners, drives, at: Date.now() });
    },
    /** Proves that the coordinator itself gives a copy up. */
    drop: (chunkId: string): string =>
      writeNote(sign, 'delete', chunkId, { node, endpoint, owners: [], drives: [], at: Date.now() }),
  };
}

/** Nothing for a note that is missing, old, or not by the node that it names. */
export function readNote(text: unknown, purpose: Purpose, chunkId: string): Note | undefined {
  if (typeof text !== 'string' || text.length > MAX_NOTE) return undefined;
  const [payload = '', signature = ''] = text.split('.');
  const note = fieldsOf(payload);
  const node = textOf(note.node, 64);
  const at = Number(note.at);
  if (!(Math.abs(Date.now() - at) < VALID_MS)) return undefined;
  if (!isSignedText(node, signature, signedText(purpose, chunkId.toLowerCase(), payload))) return undefined;
  return {
    node,
    owners: listOf(note.owners)
      .filter((owner) => typeof owner === 'string')
      .slice(0, MAX_OWNERS),
    drives: listOf(note.drives).filter(isDriveId).slice(0, MAX_DRIVES),
    at,
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function fieldsOf(payload: string): Readonly<Record<string, unknown>> {
  try {
    return Object(JSON.parse(Buffer.from(payload, 'base64url').toString()));
  } catch {
    return {};
  }
}
