/** The digital legacy: settings of an owner, answers of trustees. Who has been silent for how long counts the homeserver. */
import { bytesToHex } from '@tarvesk/crypto';
import { CLIENT, fieldsOf, isFields, listOf, nonEmpty, numberOr } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { openLetter, sealLetter } from './letter.ts';
import type { AccountEndMembers } from './types.ts';

type Needs = Pick<Client, 'userId' | 'identity' | 'nowMs' | '_get' | '_post' | 'fetchBundle' | '_driveKey'>;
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
  | 'adminLegacyVeto'
>;

const LEGACY = `${CLIENT}legacy`;

export function legacy(c: Needs): Members {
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
      const driveKey = (includeArchive && c._driveKey?.()) || null;
      const head = { from: c.userId, at: c.nowMs(), driveKey: driveKey && bytesToHex(driveKey) };
      const { blob, kept } = await sealLetter(letter, head, heirKey);
      const { at } = await c._post(`${LEGACY}/sealed`, { blob, forUser: heirId });
      return { at: numberOr(at, head.at), kept, hasArchive: driveKey !== null };
    },

    async legacyOpenSealed(owner) {
      const { sealed, driveManifest } = await legacyRespond(owner, 'sealed');
      const blob = nonEmpty(fieldsOf(sealed).blob);
      if (!blob) return { letter: null, hasArchive: false };
      const ownKey = c.identity?.pgp.privateKey;
      if (!ownKey) throw new Error('Ключи аккаунта не загружены');
      const { from, driveKey, ...opened } = await openLetter(blob, ownKey);
      return { ...opened, from: from || owner, hasArchive: Boolean(driveKey && driveManifest) };
    },
  };
}
