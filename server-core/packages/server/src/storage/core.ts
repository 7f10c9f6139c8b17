/** What all operations of the media storage share: the index, the folders, the limit and the hooks. */
import { existsSync, mkdirSync, type StatsFs, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { MIB, type Owner } from '@tarvesk/basics';
import { createIntake, type Intake } from '../accounts/intake.ts';
import { ChatFiles } from './chat-files.ts';
import { ForeignFiles, isForeign } from './foreign.ts';
import {
  type ColdDescriptor,
  MediaIndex,
  type MediaIndexEntry,
  type Sent,
  sendingsOf,
} from './media-index.ts';
import { Removals } from './removals.ts';
import { createPieceTurns } from './turns.ts';

export interface StorageOptions {
  paths?: readonly string[] | undefined;
  /** The folder of the list of all files; the first of `paths` without it. */
  listFolder?: string;
  maxBytes?: number | undefined;
  now?: () => number;
  /** Who has brought how much. */
  intake?: Intake['files'];
  /** The room on the disk of a folder: each may lie on one of its own. */
  freeIn?: (folder: string) => number;
}

const DEFAULT_FOLDER = './data/media';
export const INDEX_FILE = 'tarvesk-media-index.json';

export class StorageCore {
  readonly paths: string[];
  /** The limit on the local files together. */
  maxBytes: number;
  readonly now: () => number;
  readonly intake: Intake['files'];
  readonly freeIn: (folder: string) => number;
  readonly turn = createPieceTurns();
  readonly media: MediaIndex;
  readonly index: Map<string, MediaIndexEntry>;
  /** Bytes of the local files in each folder: a pass over all of them would stop everything else. */
  readonly usage = new Map<string, number>();
  /** The part of them that belongs to files of other homeservers. */
  foreignBytes = 0;
  readonly foreign = new ForeignFiles();
  readonly chats = new ChatFiles();
  readonly removals: Removals;
  /** How many cached copies there are, and their bytes. */
  cachedCopies = 0;
  /** How many files each user here has uploaded, by his mark. */
  readonly uploaders = new Map<string, number>();
  cachedBytes = 0;

  /** Gives one slice of a file that is on the drive fleet. `reader` names for whom. */
  cold?: {
    fetch(descriptor: ColdDescriptor, slice: number, reader: Owner): Promise<Uint8Array | null | undefined>;
  };
  /** Told when a file that also lives on the drive fleet is removed. */
  onColdRemove?: (chunkIds: string[], descriptor: ColdDescriptor, id: string) => void;
  /** Told when a file did not fit although every cached copy was dropped. */
  onPressure?: () => void;

  constructor({
    paths,
    listFolder,
    maxBytes,
    now = Date.now,
    intake = createIntake({ now, disk: () => ({ free: 0, total: 0 }) }).files,
    freeIn = (folder) => roomForFiles(statfsSync(folder)),
  }: StorageOptions) {
    this.paths = paths?.length ? [...paths] : [DEFAULT_FOLDER];
    this.maxBytes = limitOf(maxBytes);
    this.now = now;
    this.intake = intake;
    this.freeIn = freeIn;
    this.removals = new Removals(now);
    for (const folder of this.paths) makeFolder(folder);
    this.media = new MediaIndex(join(listFolder ?? this.paths[0] ?? DEFAULT_FOLDER, INDEX_FILE));
    this.index = this.media.entries;
    for (const [id, entry] of this.index) {
      this.#count(id, entry, 1);
      this.foreign.add(id);
      this.chats.add(id, sendingsOf(entry));
    }
  }

  #count(id: string, entry: MediaIndexEntry, sign: 1 | -1): void {
    if (!isLocalEntry(entry)) return;
    this.usage.set(entry.path, (this.usage.get(entry.path) ?? 0) + sign * entry.bytes);
    if (isForeign(id)) this.foreignBytes += sign * entry.bytes;
    else this.#countUploader(entry.by ?? '', sign);
    if (!isCachedCopy(entry)) return;
    this.cachedCopies += sign;
    this.cachedBytes += sign * entry.bytes;
  }

  #countUploader(mark: string, sign: 1 | -1): void {
    const files = (this.uploaders.get(mark) ?? 0) + sign;
    if (files > 0) this.uploaders.set(mark, files);
    else this.uploaders.delete(mark);
  }

  /** Puts an entry in the place of another, or of none; without one the id is forgotten. */
  replace(id: string, entry: MediaIndexEntry | undefined): void {
    const old = this.index.get(id);
    if (old) {
      this.#count(id, old, -1);
      this.chats.delete(id, sendingsOf(old));
    }
    if (entry) {
      this.index.set(id, entry);
      this.#count(id, entry, 1);
      this.chats.add(id, sendingsOf(entry));
      this.foreign.add(id);
    } else {
      this.index.delete(id);
      this.foreign.delete(id);
    }
    this.media.changed(id);
  }

  update(id: string, entry: MediaIndexEntry, change: Partial<MediaIndexEntry>): void {
    this.#count(id, entry, -1);
    Object.assign(entry, change);
    this.#count(id, entry, 1);
    this.media.changed(id);
  }

  /** Gives a file other chats. */
  resend(id: string, entry: MediaIndexEntry, [first, ...also]: readonly Sent[]): void {
    this.chats.delete(id, sendingsOf(entry));
    const { room, dm, own, msg, at: sent } = first ?? {};
    this.update(id, entry, { room, dm, own, msg, sent, also: also.length > 0 ? also : undefined });
    this.chats.add(id, sendingsOf(entry));
  }
}

/** Small files use up a disk before its bytes: each that it still takes counts as so much. Without such a limit `files` is 0. */
export const roomForFiles = ({ bavail, bsize, files, ffree }: StatsFs): number =>
  Math.min(bavail * bsize, files > 0 ? ffree * MIB : Number.POSITIVE_INFINITY);

/** Anything but a positive number counts as no limit given. */
export const limitOf = (bytes: unknown): number => (Number(bytes) > 0 ? Number(bytes) : 5 * 1024 ** 3);

export const blobFile = (id: string, { path }: { path: string }): string => join(path, `${id}.blob`);

export const isLocalEntry = (entry: MediaIndexEntry): boolean => entry.local !== false;

/** The drive fleet has the file as well, so that this copy may go whenever room is needed. */
export const isCachedCopy = (entry: MediaIndexEntry): boolean =>
  isLocalEntry(entry) && entry.cold !== undefined && !entry.cold.alone;

export const readAt = ({ la, at }: MediaIndexEntry): number => la ?? at;

/** A cached copy that a crash deleted before the index was saved counts as dropped. */
export const hasFile = (id: string, entry: MediaIndexEntry): boolean =>
  isLocalEntry(entry) && (!entry.cold || existsSync(blobFile(id, entry)));

/** For its owner only: whoever knows the name of a file may ask the server for it. */
export const makeFolder = (path: string): void => void mkdirSync(path, { recursive: true, mode: 0o700 });

export const incomingIn = (folder: string): string => join(folder, 'tmp');

/** Files on their way in; each folder has its own, so that the last step is a rename. */
export function incomingFolder(folder: string): string {
  const path = incomingIn(folder);
  makeFolder(path);
  return path;
}
