/** Looks whether stored files are still there, and how the drive is doing. Changes nothing. */
import { isHex64 } from '@tarvesk/crypto/bytes';
import { listOf } from '@tarvesk/wire';
import type { NodeHealthRecord } from '../../drive-health/collect.ts';
import { ownerHash, summarizeDriveHealth } from '../../drive-health/index.ts';
import { told } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { chunkIds, chunkIdsOfDrive } from './chunk-ids.ts';
import { DRIVE } from './paths.ts';
import type { DriveMembers } from './types.ts';

export const driveChecks = (
  c: Client,
): Pick<DriveMembers, 'driveHave' | 'driveVerifyManifests' | 'driveHealth'> => ({
  async driveHave(ids, bases) {
    const missing: string[] = [];
    let checked = 0;
    const asked = chunkIds(ids);
    if (asked.length === 0) return { missing, checked };
    const drive = await c.drive.reach(bases).catch(() => null);
    for (const id of drive ? asked : []) {
      const has = await drive?.haveChunk(id);
      if (typeof has !== 'boolean') continue;
      checked++;
      if (!has) missing.push(id);
    }
    return { missing, checked, unavailable: checked === 0 };
  },

  async driveVerifyManifests(items, { max = 40 } = {}) {
    const result: Awaited<ReturnType<DriveMembers['driveVerifyManifests']>> = {
      ...{ ok: [], broken: [], checked: 0 },
      unavailable: false,
    };
    for (const { id, drive } of items.slice(0, max)) {
      const ids = chunkIdsOfDrive(drive);
      if (ids.length === 0) continue;
      const { missing, unavailable } = await c.driveHave(ids);
      if (unavailable) return { ...result, unavailable };
      result.checked++;
      if (missing.length > 0) result.broken.push({ id, missing: missing.length, of: ids.length });
      else result.ok.push(id);
    }
    return result;
  },

  async driveHealth() {
    try {
      const { nodes } = await c._get(`${DRIVE}health`);
      const driveIds = [c.myDriveNodeId].filter(isHex64);
      const mine = { ohs: [ownerHash(c.userId)], driveIds };
      return summarizeDriveHealth(listOf(nodes) as NodeHealthRecord[], { mine });
    } catch (error) {
      return told(error);
    }
  },
});
