/** Where a user's backups lie on the distributed drive, and which chunks a personal drive must hold. */
import { isHex64 } from '@tarvesk/crypto/bytes';
import type { Row } from '@tarvesk/platform';
import {
  num,
  readJson,
  readList,
  type StoreCore,
  safePosition,
  statedTime,
  textOrNull,
  toJson,
} from '../database/core.ts';
import { MIRROR_HOME } from '../database/record-fields.ts';
import { readAccount, updateAccount } from './account-record.ts';

/** The chunks that must lie on one personal drive, and how many of them it last reported holding. */
export interface DrivePin {
  driveId: string;
  userId: string;
  chunks: string[];
  at: number;
  have: number;
  total: number;
  /** 0 before the first report. */
  reportAt: number;
  /** The node through which the drive last reported. */
  nodeSeen: string | null;
}

/** A copy of a backup pointer that outlives the loss of the user's own server. */
export interface DriveMirror {
  pointer: unknown;
  /** Only a caller that shows the same one may read the copy. */
  token: string;
  at: number;
}

const MAX_PINNED_CHUNKS = 50_000;

const PIN_COLUMNS = 'driveId, userId, chunks, at, have, total, reportAt, nodeSeen';

const manifestField = (slot?: string | null): 'driveManifest' | 'driveManifestFav' =>
  slot === 'fav' ? 'driveManifestFav' : 'driveManifest';

const toPin = (row: Row): DrivePin => ({
  driveId: String(row.driveId),
  userId: String(row.userId),
  chunks: readList<string>(row.chunks),
  at: num(row.at),
  have: num(row.have),
  total: num(row.total),
  reportAt: num(row.reportAt),
  nodeSeen: textOrNull(row.nodeSeen),
});

export const drivePointerOps = (core: StoreCore) => ({
  /** Sets the drive's chunk list and gives its length. Callers refuse a drive that belongs to another user. */
  putDrivePin(driveId: string, userId: string, chunkIds: readonly unknown[]): number {
    const valid = new Set(chunkIds.map(String).filter(isHex64));
    const chunks = [...valid].slice(0, MAX_PINNED_CHUNKS);
    core
      ._p(
        `INSERT INTO drive_pin (${PIN_COLUMNS}) VALUES (?, ?, ?, ?, 0, ?, 0, NULL)
         ON CONFLICT (driveId) DO UPDATE SET
           userId = excluded.userId, chunks = excluded.chunks, at = excluded.at, total = excluded.total`,
      )
      .run(driveId.toLowerCase(), userId, JSON.stringify(chunks), core.now(), chunks.length);
    return chunks.length;
  },

  getDrivePin(driveId: string): DrivePin | null {
    const row = core
      ._p(`SELECT ${PIN_COLUMNS} FROM drive_pin WHERE driveId = ?`)
      .get(String(driveId).toLowerCase());
    return row ? toPin(row) : null;
  },

  reportDrivePin(driveId: string, report: { have?: unknown; nodeSeen?: string | null }): void {
    core
      ._p('UPDATE drive_pin SET have = ?, reportAt = ?, nodeSeen = ? WHERE driveId = ?')
      .run(safePosition(report.have), core.now(), report.nodeSeen || null, driveId.toLowerCase());
  },

  /** A user keeps one personal drive: the lists of the others go. */
  clearDrivePinFor(userId: string, keepDriveId: string): void {
    core._p('DELETE FROM drive_pin WHERE userId = ? AND driveId <> ?').run(userId, keepDriveId.toLowerCase());
  },

  putDriveManifest: (userId: string, pointer: unknown, slot?: string | null): boolean =>
    updateAccount(core, userId, { [manifestField(slot)]: pointer }),

  getDriveManifest: (userId: string, slot?: string | null): unknown =>
    readAccount(core, userId)?.[manifestField(slot)] ?? null,

  /** False when the stored copy is newer. */
  putDriveMirror(
    userId: string,
    slot: string | null | undefined,
    pointer: unknown,
    token?: string | null,
    at?: unknown,
  ): boolean {
    const offered = statedTime(core, at);
    const { changes } = core
      ._p(
        `INSERT INTO drive_mirror (userId, slot, pointer, token, at) VALUES (?1, ?2, ?3, ?4, ?5)
         ON CONFLICT (userId, slot) DO UPDATE SET pointer = ?3, token = ?4, at = ?5 WHERE min(coalesce(at, 0), ?7) <= ?6`,
      )
      .run(userId, slot || 'fav', toJson(pointer), token || '', offered || core.now(), offered, core.now());
    return Number(changes) > 0;
  },

  /** Whether there is one already, or fewer than `most` of this user and of his homeserver together. */
  hasDriveMirrorRoom(userId: string, slot: string, most: { user: number; homeserver: number }): boolean {
    const { held, full, fullHome } =
      core
        ._p(
          `SELECT
           EXISTS (SELECT 1 FROM drive_mirror WHERE userId = ?1 AND slot = ?2) AS held,
           EXISTS (SELECT 1 FROM drive_mirror WHERE userId = ?1 LIMIT 1 OFFSET ?3) AS full,
           EXISTS (SELECT 1 FROM drive_mirror WHERE (${MIRROR_HOME}) = substr(?1, instr(?1, ':') + 1)
             LIMIT 1 OFFSET ?4) AS fullHome`,
        )
        .get(userId, slot, most.user - 1, most.homeserver - 1) ?? {};
    return held === 1 || (full === 0 && fullHome === 0);
  },

  getDriveMirror(userId: string, slot?: string | null): DriveMirror | null {
    const row = core
      ._p('SELECT pointer, token, at FROM drive_mirror WHERE userId = ? AND slot = ?')
      .get(userId, slot || 'fav');
    if (!row) return null;
    return {
      pointer: readJson<unknown>(row.pointer, null),
      token: textOrNull(row.token) ?? '',
      at: num(row.at),
    };
  },
});
