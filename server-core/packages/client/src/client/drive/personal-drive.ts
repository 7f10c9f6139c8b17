/** A storage drive of the user's own, which holds a copy of everything that the account keeps on the drive. */
import { isHex64, randomBytes } from '@tarvesk/crypto/bytes';
import { type Fields, fieldsOf, numberOr, textsOf, withQuery } from '@tarvesk/wire';
import { told } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { DRIVE } from './paths.ts';
import type { Drive, DriveMembers } from './types.ts';

const PROBE_BYTES = 192;
const UNSEEN =
  'диск с таким ID сейчас не виден во флоте — проверьте, что приложение Tarvesk-Drive запущено и делится местом (ID берётся из строки «ID этого диска»)';

export function personalDrive(c: Client) {
  const hasDrive = (): boolean => isHex64(c.myDriveNodeId);

  /** Stores a small test chunk, and looks whether the personal drive has got it. */
  async function probe(pin: string): Promise<Fields> {
    let stat: Fields = {};
    const drive = await c.drive
      .reach([], {
        onStat(given) {
          stat = given;
        },
      })
      .catch(() => null);
    if (!drive) return { error: 'нет доступных drive-узлов' };
    const id = await drive.putChunk(randomBytes(PROBE_BYTES));
    if (!id) return { error: 'пробный чанк не залился' };
    await c.driveForgetQueued(id);
    return {
      pinned: stat.pinned,
      stored: numberOr(stat.stored, 0),
      placed: numberOr(stat.placed, 0),
      onMyDrive: textsOf(stat.workers).includes(pin),
    };
  }

  return {
    async publishDrivePinList(local) {
      if (!hasDrive()) return { skipped: true };
      const synced = await c.favSync(local);
      const set = await c.driveKeepSet(synced);
      if (set.error !== undefined) return set;
      const { keep } = set;
      try {
        const chunks = numberOr((await c.drive.sendPinList(keep)).chunks, keep.length);
        const cut = keep.length - chunks;
        const { msgs, localChanged } = synced;
        return { ok: true, chunks, ...(cut > 0 && { cut }), msgs, localChanged };
      } catch (error) {
        return told(error);
      }
    },

    async drivePinCheck() {
      const pin = c.myDriveNodeId;
      if (!pin) return { error: 'личный диск не задан' };
      const reply = await c
        ._get(withQuery(`${DRIVE}pin-check`, { pin }))
        .catch((error: unknown): Fields => told(error));
      if (reply.error) return { error: reply.error, pin };
      const { resolved, held = null, kind, endpoint, drives, chunks: nodeChunks } = fieldsOf(reply);
      if (!resolved) return { pin, resolved: false, held, reason: UNSEEN };
      const found = await probe(pin);
      if (found.error) return { pin, resolved: true, ...found };
      return { pin, resolved: true, kind, endpoint, drives, nodeChunks, held, ...found };
    },

    drive: {
      sendPinList: async (chunkIds) =>
        hasDrive() ? c._post(`${DRIVE}pin-list`, { driveId: c.myDriveNodeId, chunkIds }) : {},
    },
  } satisfies Partial<DriveMembers> & { drive: Partial<Drive> };
}
