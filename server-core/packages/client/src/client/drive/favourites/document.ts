/** The user's saved messages as all devices and platforms keep them on the drive. */
import { type Fields, isFields, nonEmpty, numberOr } from '@tarvesk/wire';

export interface FavEntry {
  readonly id: string;
  readonly dir: unknown;
  readonly ts: number;
  readonly text?: unknown;
  readonly att?: Fields;
  readonly kind?: unknown;
  readonly gift?: unknown;
  readonly folderId?: unknown;
  /** When the message was put into its folder, or taken out of all folders. */
  readonly movedAt?: unknown;
  readonly preview?: unknown;
  readonly editedAt?: unknown;
  readonly from?: unknown;
  readonly fwdFrom?: unknown;
}

/** The ids of deleted messages or folders, with the time of their deletion in ms. */
export type Tombstones = Readonly<Record<string, number>>;

export interface FavBackupV2 {
  readonly v: 2;
  /** Sorted by time. */
  readonly msgs: readonly FavEntry[];
  readonly favFolders: readonly Fields[];
  readonly deleted: Tombstones;
  readonly deletedFolders: Tombstones;
  readonly at: number;
}

/** The Favourites of one device; messages may have any form that hosts use. */
export interface FavDocument {
  readonly msgs?: readonly unknown[];
  readonly favFolders?: readonly unknown[];
  readonly deleted?: Tombstones;
  readonly deletedFolders?: Tombstones;
}

const COPIED = ['gift', 'folderId', 'movedAt', 'preview', 'editedAt', 'from', 'fwdFrom'] as const;

/** Brings a host's message into the common form, without the contents of its file. Null for a value that is no message. */
export function favNorm(message: unknown): FavEntry | null {
  if (!isFields(message)) return null;
  const id = nonEmpty(message.id) ?? nonEmpty(message.msgId);
  if (!id) return null;
  const { text, gift } = message;
  const attachment = message.att || message.attachment;
  const { data, uri, _b64, ...att } = isFields(attachment) ? attachment : {};
  const kind = gift ? 'gift' : attachment ? 'att' : message.kind;
  return {
    id,
    dir: message.dir || (message.mine === false ? 'in' : 'out'),
    ts: numberOr(message.ts, 0) || numberOr(message.at, 0),
    ...((text ?? null) !== null && { text }),
    ...(isFields(attachment) && { att }),
    ...(kind ? { kind } : {}),
    ...Object.fromEntries(COPIED.filter((name) => message[name]).map((name) => [name, message[name]])),
  };
}
