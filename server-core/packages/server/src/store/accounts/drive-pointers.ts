/** Where a user's backups lie on the distributed drive, and what the user's own drive must hold. */
import { isHex64 } from '@tarvesk/crypto/bytes';
import { reading } from '../database/columns.ts';
import {
  jsonOrNull,
  num,
  readList,
  type StoreCore,
  safePosition,
  statedTime,
  text,
  textOrNull,
  toJson,
} from '../database/core.ts';
import { readAccount, updateAccount } from './account-record.ts';

const MAX_PINNED_CHUNKS = 50_000;

const manifestField = (slot?: string | null): 'driveManifest' | 'driveManifestFav' =>
  slot === 'fav' ? 'driveManifestFav' : 'driveManifest';

/** The chunks that a user's own drive must hold, and how many of them it has reported. */
const toPin = reading({
  driveId: String,
  userId: String,
  chunks: readList<string>,
  at: num,
  have: num,
  total: num,
  /** When the drive last reported; 0 before its first report. */
  reportAt: num,
  /** The node through which the drive last reported. */
  nodeSeen: textOrNull,
});

/** A copy of the pointer to a user's backup, for the case that the user's own homeserver is lost. */
const toMirror = reading({
  pointer: jsonOrNull,
  /** A caller gets the copy only with this token. */
  token: text,
  at: num,
});

export const drivePointerOps = (core: StoreCore) => ({
  /** Sets the chunks that a drive must hold, and gives their number. Callers must refuse a drive of another user. */
  putDrivePin(driveId: string, userId: string, chunkIds: readonly unknown[]): number {
    const valid = new Set(chunkIds.map(String).filter(isHex64));
    const chunks = [...valid].slice(0, MAX_PINNED_CHUNKS);
    core._run`INSERT INTO drive_pin (${toPin.names})
      VALUES (${driveId.toLowerCase()}, ${userId}, ${JSON.stringify(chunks)}, ${core.now()}, 0,
        ${chunks.length}, 0, NULL)
      ON CONFLICT (driveId) DO UPDATE SET
        userId = excluded.userId, chunks = excluded.chunks, at = excluded.at, total = excluded.total`;
    return chunks.length;
  },

  getDrivePin(driveId: string) {
    const row = core._get`SELECT ${toPin.names} FROM drive_pin
      WHERE driveId = ${String(driveId).toLowerCase()}`;
    return row ? toPin(row) : null;
  },

  reportDrivePin(driveId: string, report: { have?: unknown; nodeSeen?: string | null }): void {
    core._run`UPDATE drive_pin SET have = ${safePosition(report.have)}, reportAt = ${core.now()},
      nodeSeen = ${report.nodeSeen || null} WHERE driveId = ${driveId.toLowerCase()}`;
  },

  /** Deletes the lists of the user's other drives, since each user has one drive. */
  clearDrivePinFor(userId: string, keepDriveId: string): void {
    core._run`DELETE FROM drive_pin WHERE userId = ${userId} AND driveId <> ${keepDriveId.toLowerCase()}`;
  },

  putDriveManifest: (userId: string, pointer: unknown, slot?: string | null): boolean =>
    updateAccount(core, userId, { [manifestField(slot)]: pointer }),

  getDriveManifest: (userId: string, slot?: string | null): unknown =>
    readAccount(core, userId)?.[manifestField(slot)] ?? null,

  /** Stores a copy of a user's pointer. False when the stored one is newer. */
  putDriveMirror(
    userId: string,
    slot: string | null | undefined,
    pointer: unknown,
    token?: string | null,
    at?: unknown,
  ): boolean {
    const offered = statedTime(core, at);
    const stored = core._run`INSERT INTO drive_mirror (userId, slot, pointer, token, at)
      VALUES (${userId}, ${slot || 'fav'}, ${toJson(pointer)}, ${token || ''}, ${offered || core.now()})
      ON CONFLICT (userId, slot) DO UPDATE SET pointer = excluded.pointer, token = excluded.token, at = excluded.at
        WHERE coalesce(at, 0) <= ${offered} OR at > ${core.now()}`;
    return stored > 0;
  },

  /** Whether the user may store a copy in this slot: it has one already, or the user has fewer than `most`. */
  hasDriveMirrorRoom: (userId: string, slot: string, most: number): boolean =>
    core._has`SELECT 1 FROM drive_mirror WHERE userId = ${userId} AND slot = ${slot}` ||
    core._number`SELECT count(*) FROM drive_mirror WHERE userId = ${userId}` < most,

  getDriveMirror(userId: string, slot?: string | null) {
    const row = core._get`SELECT ${toMirror.names} FROM drive_mirror WHERE userId = ${userId}
      AND slot = ${slot || 'fav'}`;
    return row ? toMirror(row) : null;
  },
});
