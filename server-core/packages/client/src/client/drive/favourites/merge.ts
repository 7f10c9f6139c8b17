/** Joins the Favourites of two devices: nothing that one has added is lost, nothing that one has deleted comes back. */
import { type Fields, fieldsOf, isFields, LONGEST_OFF_MS, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import { type FavBackupV2, type FavDocument, type FavEntry, favNorm } from './document.ts';

export interface MergedFavourites extends FavBackupV2 {
  readonly remoteChanged: boolean;
  readonly localChanged: boolean;
}

const timeOf = (value: unknown): number => numberOr(value, 0);
const entriesOf = (list: unknown): FavEntry[] =>
  listOf(list)
    .map(favNorm)
    .filter((entry) => entry !== null);
const foldersOf = (list: unknown): Fields[] => listOf(list).filter(isFields);

function joinTombstones(cut: number, ...sides: unknown[]): Map<string, number> {
  const joined = new Map<string, number>();
  for (const [id, at] of sides.flatMap((side) => Object.entries(fieldsOf(side)))) {
    const time = Number(at);
    if (id && time > cut) joined.set(id, Math.max(time, joined.get(id) ?? 0));
  }
  return joined;
}

/** Chooses the newer copy on the drive: a file is stored anew when the chunks of its old copy are gone. */
function newerDrive(kept: unknown, later: unknown): unknown {
  if (!kept || !later) return kept || later;
  return timeOf(fieldsOf(later).createdAt) > timeOf(fieldsOf(kept).createdAt) ? later : kept;
}

/** Joins two records of one file. A copy made for Favourites wins, since it stays when the chat of the original is erased. */
function joinAttachments(kept: Fields, later: Fields): Fields {
  const fields = later.favOwn && !kept.favOwn ? { ...kept, ...later } : { ...later, ...kept };
  const drive = newerDrive(kept.drive, later.drive);
  if (drive) fields.drive = drive;
  if (!fields.favOwn) return fields;
  // The copy for Favourites is always on the own homeserver, so the name of another one is dropped.
  const { _origin, origin, ...own } = fields;
  return own;
}

/** The folder that the message was last moved to. Taking it out of all folders is a move too. */
function placeOf(kept: FavEntry, later: FavEntry): Pick<FavEntry, 'folderId' | 'movedAt'> {
  const { folderId, movedAt } = timeOf(later.movedAt) > timeOf(kept.movedAt) ? later : kept;
  return movedAt ? { folderId, movedAt } : {};
}

function joinEntries(kept: FavEntry, later: FavEntry): FavEntry {
  const isNewer = timeOf(later.editedAt) > timeOf(kept.editedAt);
  const newest = isNewer ? { ...kept, ...later } : { ...later, ...kept };
  const { folderId, ...rest } = { ...newest, ...placeOf(kept, later) };
  const entry = folderId ? { ...rest, folderId } : rest;
  return kept.att && later.att ? { ...entry, att: joinAttachments(kept.att, later.att) } : entry;
}

function joinMessages(entries: readonly FavEntry[], deleted: Map<string, number>): FavEntry[] {
  const joined = new Map<string, FavEntry>();
  for (const entry of entries) {
    if (entry.ts <= (deleted.get(entry.id) ?? Number.NEGATIVE_INFINITY)) continue;
    // The message was saved again after its deletion.
    deleted.delete(entry.id);
    const kept = joined.get(entry.id);
    joined.set(entry.id, kept ? joinEntries(kept, entry) : entry);
  }
  return [...joined.values()].sort((a, b) => a.ts - b.ts);
}

function joinFolders(folders: readonly Fields[], deleted: ReadonlyMap<string, number>): Fields[] {
  const joined = new Map<string, Fields>();
  for (const folder of folders) {
    const id = nonEmpty(folder.id);
    if (!id || deleted.has(id)) continue;
    const kept = joined.get(id);
    if (kept && timeOf(folder.updatedAt) < timeOf(kept.updatedAt)) continue;
    joined.set(id, { ...kept, ...folder });
  }
  return [...joined.values()];
}

/** Two documents with the same signature count as equal. */
function signatureOf({ msgs, favFolders, deleted, deletedFolders }: FavDocument): string {
  return JSON.stringify([
    entriesOf(msgs).map(({ id, editedAt, folderId, att }) => {
      const drive = att?.drive ? timeOf(fieldsOf(att.drive).createdAt) : null;
      return [id, editedAt || 0, folderId || '', drive, att?.mediaId || ''];
    }),
    foldersOf(favFolders).map(({ id, name, parentId }) => [id, name, parentId || '']),
    Object.keys(fieldsOf(deleted)).sort(),
    Object.keys(fieldsOf(deletedFolders)).sort(),
  ]);
}

export function favMerge(local: FavDocument, remote: FavDocument | null, now = Date.now()): MergedFavourites {
  const cut = now - LONGEST_OFF_MS;
  const deleted = joinTombstones(cut, local?.deleted, remote?.deleted);
  const deletedFolders = joinTombstones(cut, local?.deletedFolders, remote?.deletedFolders);
  // Messages of the backup come first: of two copies with the same age, the first one wins.
  const messages = [...entriesOf(remote?.msgs), ...entriesOf(local?.msgs)];
  const folders = [...foldersOf(remote?.favFolders), ...foldersOf(local?.favFolders)];
  const msgs = joinMessages(messages, deleted);
  const merged: FavBackupV2 = {
    v: 2,
    msgs,
    favFolders: joinFolders(folders, deletedFolders),
    // A message id may be any text. Made this way, even "__proto__" is a plain key.
    deleted: Object.fromEntries(deleted),
    deletedFolders: Object.fromEntries(deletedFolders),
    at: now,
  };
  const signature = signatureOf(merged);
  return {
    ...merged,
    remoteChanged: !remote || signatureOf(remote) !== signature,
    localChanged: signatureOf(local ?? {}) !== signature,
  };
}
