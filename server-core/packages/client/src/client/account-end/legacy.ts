/** The digital legacy: settings of an owner, answers of trustees. Who has been silent for how long counts the homeserver. */
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { CLIENT, fieldsOf, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import { type DrivePointer, restoreJSON } from '../../toveldrive/backup.ts';
import { askPointer, readPointer } from '../drive/pointers.ts';
import type { Client } from '../types/client.ts';
import { openLetter, sealLetter } from './letter.ts';
import type { AccountEndMembers } from './types.ts';

type Needs = Pick<
  Client,
  'drive' | 'fetchBundle' | 'identity' | 'legacyOpenSealed' | 'nowMs' | 'userId' | '_get' | '_post'
>;
type Members = Pick<
  AccountEndMembers,
  | 'legacyGet'
  | 'legacySet'
  | 'legacyOff'
  | 'legacyAway'
  | 'legacySeal'
  | 'legacyClearSeal'
  | 'legacyDuties'
  | 'legacyRespond'
  | 'legacyOpenSealed'
  | 'legacyRestoreArchive'
  | 'adminLegacyVeto'
>;

const LEGACY = `${CLIENT}legacy`;

interface Archive {
  readonly key: Uint8Array;
  readonly pointer: DrivePointer;
}

export function legacy(c: Needs): Members {
  /** By owner, from the letters that were opened. */
  const archives = new Map<string, Archive>();

  const legacyRespond: Members['legacyRespond'] = (owner, action, extra = {}) =>
    c._post(`${LEGACY}/respond`, { owner, action, ...extra });

  return {
    legacyRespond,
    legacyGet: () => c._get(LEGACY),
    legacySet: (settings = {}) => c._post(LEGACY, settings),
    legacyOff: () => c._post(LEGACY, { off: true }),
    legacyAway: (until = 0) => c._post(`${LEGACY}/away`, { until }),
    legacyClearSeal: () => c._post(`${LEGACY}/sealed`, { clear: true }),
    legacyDuties: async () => listOf((await c._get(`${LEGACY}/duties`)).duties).filter(isFields),
    adminLegacyVeto: (owner) => c._post(`${CLIENT}admin/legacy-veto`, { owner }),

    async legacySeal(heirId, letter, { includeArchive = false } = {}) {
      const heirKey = (await c.fetchBundle(heirId))?.pgpPublicKey;
      if (!heirKey) throw new Error('Не удалось получить ключ наследника');
      const driveKey = includeArchive ? bytesToHex(c.drive.key()) : null;
      const head = { from: c.userId, at: c.nowMs(), driveKey };
      const { blob, kept } = await sealLetter(letter, head, heirKey);
      const { at } = await c._post(`${LEGACY}/sealed`, { blob, forUser: heirId });
      const archive = includeArchive && (await askPointer(c).then(Boolean, () => null));
      return { at: numberOr(at, head.at), kept, archive };
    },

    async legacyOpenSealed(owner) {
      const { sealed, driveManifest } = await legacyRespond(owner, 'sealed');
      const blob = nonEmpty(fieldsOf(sealed).blob);
      if (!blob) return { letter: null, hasArchive: false };
      const ownKey = c.identity?.pgp.privateKey;
      if (!ownKey) throw new Error('Ключи аккаунта не загружены');
      const { from, driveKey, ...opened } = await openLetter(blob, ownKey);
      const pointer = readPointer(driveManifest);
      if (driveKey && pointer) archives.set(owner, { key: hexToBytes(driveKey), pointer });
      else archives.delete(owner);
      return { ...opened, from: from || owner, hasArchive: archives.has(owner) };
    },

    async legacyRestoreArchive(owner) {
      if (!archives.has(owner)) await c.legacyOpenSealed(owner);
      const archive = archives.get(owner);
      if (!archive) throw new Error('Архива переписки в наследстве нет');
      const { getChunk } = await c.drive.reach();
      return restoreJSON(archive.pointer, archive.key, getChunk);
    },
  };
}
