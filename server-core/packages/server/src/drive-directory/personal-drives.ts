/** Knows which chunks a user's own drive must hold, and how many of them it has. */

import { refusal } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { isSignedText, ownerHash } from '@tarvesk/network';
import { asText, type Fields, fieldsOf, listOf } from '@tarvesk/wire';
import type { DirectoryNeeds } from './index.ts';

const HEALTH_MS = 4000;
const SIGNATURE_MS = 300_000;
/** How many digits of a drive's id a node shows to the public. */
const SHOWN_DIGITS = 16;

/** The homeserver's own chunks that have to lie on the administrator's drives. */
export interface ServerPins {
  pinList(driveId: string): readonly string[];
  pinReport(driveId: string, report: { have: unknown; node: unknown }): void;
}

const idOf = (value: unknown): string => asText(value).trim().toLowerCase();

export function createPersonalDrives({ store, rules, nodes, serverPins, now }: DirectoryNeeds) {
  const { requests, resolvePin } = nodes;

  /** The id of the drive that has signed the request. A drive may use one signature for both of its routes. */
  function provenDrive(query: URLSearchParams): string {
    const [driveId, sig] = [idOf(query.get('driveId')), query.get('sig') ?? ''];
    if (!isHex64(driveId) || !/^[0-9a-f]{128}$/i.test(sig)) throw refusal('нужны driveId, ts, sig');
    const ts = Number(query.get('ts'));
    if (!ts || !(Math.abs(now() - ts) < SIGNATURE_MS)) throw refusal('просроченная подпись', 401);
    if (!isSignedText(driveId, sig.toLowerCase(), `tarvesk/drive-pin/v1|${driveId}|${ts}`)) {
      throw refusal('подпись не сходится', 401);
    }
    return driveId;
  }

  /**
   * Whether the drive belongs to the user. The drive's program tells its node so, and the node decides when two users
   * claim one drive.
   */
  async function isOnDrive(driveId: string, userId: string): Promise<boolean> {
    const place = await resolvePin(driveId);
    if (place?.kind !== 'drive') return false;
    const { drives } = await requests
      .askJson(place.endpoint, { path: '/drive/health', timeoutMs: HEALTH_MS })
      .catch((): Fields => ({}));
    return listOf(drives)
      .map(fieldsOf)
      .some(({ id, oh }) => id === driveId.slice(0, SHOWN_DIGITS) && oh === ownerHash(userId));
  }

  function listsOf(driveId: string) {
    const [own, ofServer] = [store.getDrivePin(driveId), serverPins.pinList(driveId)];
    if (!own && ofServer.length === 0) throw refusal('этот диск не закреплён ни за кем', 404);
    return { own, ofServer };
  }

  return {
    /** Whether the user's drive or node can be reached, and how many of the chunks meant for it are there. */
    async check(userId: string, value: unknown) {
      const pin = idOf(value);
      if (!pin) throw refusal('нужен pin');
      const place = await resolvePin(pin);
      const own = store.getDrivePin(pin);
      const held =
        own?.userId === userId
          ? { have: own.have, total: own.total, reportAt: own.reportAt, at: own.at }
          : null;
      if (!place) return { resolved: false, held };
      const { kind, endpoint, nodeId } = place;
      const { chunks, drives } = await requests.statOf(endpoint);
      return { resolved: true, kind, endpoint, nodeId, drives, chunks, held };
    },

    /** Saves the list of chunks for the user's drive, and returns its length. */
    async publish(userId: string, { driveId: given, chunkIds }: Fields): Promise<number> {
      const driveId = idOf(given);
      if (!isHex64(driveId)) throw refusal('нужен driveId (64 hex)');
      const pin = store.getDrivePin(driveId);
      if (pin && pin.userId !== userId && !(await isOnDrive(driveId, userId)))
        throw refusal('этот диск закреплён за другим аккаунтом', 403);
      const count = store.putDrivePin(driveId, userId, listOf(chunkIds));
      store.clearDrivePinFor(userId, driveId);
      return count;
    },

    list(query: URLSearchParams) {
      const { own, ofServer } = listsOf(provenDrive(query));
      const chunkIds = [...new Set([...(own?.chunks ?? []), ...ofServer])];
      return { at: own?.at ?? now(), chunkIds, domain: rules.domain };
    },

    async report(query: URLSearchParams, body: () => Promise<Fields>): Promise<void> {
      const driveId = provenDrive(query);
      const { own, ofServer } = listsOf(driveId);
      const { have, node } = await body();
      if (own) store.reportDrivePin(driveId, { have, nodeSeen: asText(node) });
      if (ofServer.length > 0) serverPins.pinReport(driveId, { have, node });
    },
  };
}
