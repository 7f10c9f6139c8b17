/** Puts a complete file in its place. A crash at any moment leaves either the old file or the new one. */
import { existsSync, readdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { writeFileAtomic } from '@tarvesk/platform';
import { peerPays } from '../accounts/intake.ts';
import { blobFile, incomingFolder, isLocalEntry, type StorageCore } from './core.ts';
import { isForeign, uploaderMark } from './foreign.ts';
import { syncNames } from './links.ts';
import type { MediaIndexEntry } from './media-index.ts';
import { deleteFile, removed, type Space, storageFull, tooLarge } from './space.ts';
import { isSafeId, type Told, tagOf } from './tags.ts';

export interface MediaMeta extends Told {
  nonce?: string | undefined;
  mime?: string | undefined;
  /** The user who has uploaded the file here. */
  owner?: string | undefined;
  /** The mark of the upload. If the client repeats its request, the mark leads to the file. */
  up?: string | undefined;
}

export type Blobs = ReturnType<typeof blobOps>;

/** Leaves out long texts, since each entry of the index is read as a whole. */
const shortOrNone = (text: string): string => (text.length > 512 ? '' : text);
const STAGED_RE = /^([\w-]+)\.(\d+)\.new$/;
/** The names of temporary files. Other files in the folder are the operator's, and stay. */
const INCOMING_RE = /^[0-9a-f]+\.in$/;

export const blobOps = (core: StorageCore, space: Space) => {
  const stagedFile = (id: string, { path, at }: MediaIndexEntry): string =>
    join(incomingFolder(path), `${id}.${at}.new`);

  function checkId(id: unknown): void {
    if (!isSafeId(id)) throw new AppError('Недопустимый id файла');
  }

  function requireRoom(id: string, bytes: number, fullText?: string): void {
    if (bytes > core.maxBytes) throw tooLarge();
    if (isForeign(id)) space.requireForeignRoom(bytes);
    if (!space._evictUntilFits(bytes)) throw storageFull(fullText);
  }

  /** Checks that there is room for a file of another homeserver, on the disk and within the limits. */
  function requireRoomAhead(id: string, bytes: number, origin: string): void {
    requireRoom(id, bytes);
    if (!space.makeRoomOn(space._pickPath(), bytes)) throw storageFull();
    space.requireShare(peerPays(origin), bytes);
  }

  function newEntry(id: string, path: string, bytes: number, meta: MediaMeta): MediaIndexEntry {
    // Each version of a file has a time of its own, by which the versions are told apart.
    const now = core.now();
    const at = core.index.get(id)?.at === now ? now + 1 : now;
    const { mime = '', nonce = '', owner, up } = meta;
    const by = owner && !isForeign(id) ? { by: uploaderMark(owner) } : {};
    const texts = { mime: shortOrNone(mime), nonce: shortOrNone(nonce) };
    const entry = { path, bytes, at, ...texts, ...tagOf(meta), ...by, ...(up && { up }) };
    while (existsSync(stagedFile(id, entry))) entry.at++;
    return entry;
  }

  /**
   * Puts a new file in its place. The index names it before the old one is replaced, so the next start can finish what
   * a crash has interrupted.
   */
  function commit(id: string, entry: MediaIndexEntry): void {
    const old = core.index.get(id);
    try {
      core.change(() => core.replace(id, entry, old));
      renameSync(stagedFile(id, entry), blobFile(id, entry));
      core.index.settle(id, entry);
    } catch (error) {
      undo(id, entry, old);
      throw error;
    }
    if (!old) return;
    if (isLocalEntry(old) && old.path !== entry.path) deleteFile(blobFile(id, old));
    releaseCold(id, old);
  }

  /** Takes back a new file. The index must no longer name it when it is deleted. */
  function undo(id: string, entry: MediaIndexEntry, old: MediaIndexEntry | undefined): void {
    try {
      core.change(() => core.replace(id, old));
      core.index.settle(id, entry);
      deleteFile(stagedFile(id, entry));
    } catch {
      // The next start finds out from the index which file counts.
    }
  }

  function releaseCold(id: string, { cold }: MediaIndexEntry): void {
    if (!cold) return;
    try {
      core.onColdRemove?.(
        (cold.chunks ?? []).map((chunk) => chunk.id),
        cold,
        id,
      );
    } catch {
      // The file is deleted here in any case. At worst some chunks stay on the distributed drive.
    }
  }

  function putRaw(id: string, bytes: Uint8Array, meta: MediaMeta = {}): string {
    checkId(id);
    requireRoom(id, bytes.length);
    const entry = newEntry(id, space._pickPath(), bytes.length, meta);
    writeFileAtomic(stagedFile(id, entry), bytes);
    commit(id, entry);
    return id;
  }

  return {
    checkId,
    requireRoom,
    requireRoomAhead,
    putRaw,

    /** Stores a complete temporary file under its id. Other requests are served while the disk works. */
    async adoptFile(id: string, file: string, path: string, bytes: number, meta: MediaMeta): Promise<string> {
      const isRemoved = core.removals.watch(id, meta);
      const entry = newEntry(id, path, bytes, meta);
      const staged = stagedFile(id, entry);
      renameSync(file, staged);
      try {
        // The index may be on another disk, so the file's name must be safe before the index mentions it.
        await syncNames(dirname(staged));
        await core.index.announce(id, entry);
        if (isRemoved()) throw removed();
        // Other files may have taken the room meanwhile.
        requireRoom(id, bytes);
      } catch (error) {
        undo(id, entry, core.index.get(id));
        throw error;
      }
      commit(id, entry);
      return id;
    },

    newIncomingFile: (path: string): string => join(incomingFolder(path), `${randomHex(12)}.in`),

    /** Deletes a file, with its entry in the index. */
    removeEntry(id: string): boolean {
      const entry = core.index.get(id);
      if (!entry) return false;
      if (isLocalEntry(entry)) deleteFile(blobFile(id, entry));
      releaseCold(id, entry);
      core.replace(id, undefined, entry);
      return true;
    },

    /**
     * Finishes what a crash has interrupted in a folder. It also finds files that the operator has moved here from
     * another folder.
     */
    recoverFolder(path: string): void {
      const isWhole = (id: string, { bytes }: MediaIndexEntry, folder: string) =>
        statSync(blobFile(id, { path: folder }), { throwIfNoEntry: false })?.size === bytes;
      const isElsewhere = (id: string, entry: MediaIndexEntry) =>
        entry.path !== path && core.paths.includes(entry.path) && isWhole(id, entry, entry.path);
      const named = (id: string): MediaIndexEntry | null => {
        const entry = core.index.get(id);
        return entry && isLocalEntry(entry) && !isElsewhere(id, entry) ? entry : null;
      };
      const folders = new Set([path, ...core.paths, ...core.usage.keys()]);
      if (folders.size > 1) {
        const present = new Set(readdirSync(path));
        const found = core.index.elsewhere(path).filter((id) => present.has(`${id}.blob`));
        const ids = found.toArray();
        core.change(() => {
          for (const id of ids) {
            const entry = named(id);
            if (entry && isWhole(id, entry, path)) core.update(id, { path });
          }
        });
      }
      const incoming = incomingFolder(path);
      for (const name of readdirSync(incoming)) {
        const [staged, id = '', at] = STAGED_RE.exec(name) ?? [];
        if (!staged && !INCOMING_RE.test(name)) continue;
        const entry = named(id);
        if (entry?.at === Number(at)) {
          core.update(id, { path });
          renameSync(join(incoming, name), blobFile(id, { path }));
        } else deleteFile(join(incoming, name));
      }
    },
  };
};
