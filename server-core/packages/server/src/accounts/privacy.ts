/** What a user allows others; each save replaces the whole record, so a missing field returns to its default. */
import { type Fields, fieldsOf, isUserId, numberOr } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { type Audience, MEDIA_KINDS, type PrivacySettings } from '../store/index.ts';
import { assertUnchanged } from './unchanged.ts';
import { assertWeight } from './weight.ts';

const NEVER_SAVED: PrivacySettings = {
  blocked: [],
  groups: 'all',
  groupsAllow: [],
  calls: 'all',
  callsAllow: [],
};

const isAudience = (value: unknown): value is Audience =>
  value === 'all' || value === 'contacts' || value === 'none';
const audience = (value: unknown): Audience => (isAudience(value) ? value : 'all');

function userIds(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const ids = value.map((item) => String(item).trim()).filter(isUserId);
  return [...new Set(ids)];
}

function cleanPrivacy(sent: unknown): PrivacySettings {
  const fields = fieldsOf(sent);
  const denied = fieldsOf(fields.mediaDeny);
  return {
    blocked: userIds(fields.blocked),
    groups: audience(fields.groups),
    groupsAllow: userIds(fields.groupsAllow),
    calls: audience(fields.calls),
    callsAllow: userIds(fields.callsAllow),
    lastSeen: fields.lastSeen === 'nobody' ? 'nobody' : 'all',
    showDevices: fields.showDevices === true,
    mediaDeny: Object.fromEntries(MEDIA_KINDS.map((kind) => [kind, denied[kind] === true])),
    mediaAllow: userIds(fields.mediaAllow),
    oauthLogin: fields.oauthLogin !== false,
    vpnPassword: fields.vpnPassword === true,
  };
}

export function createPrivacy({ store, now }: Pick<Services, 'store' | 'now'>) {
  /** A device that knows a later one says it again: a restore has undone it. Older apps want to be told so. */
  function read(userId: string, known = 0) {
    const { at: saved, ...privacy } = store.getPrivacy(userId) ?? NEVER_SAVED;
    const at = numberOr(saved, 0);
    return { privacy, at, ...(known > at && { undone: true }) };
  }

  return {
    read,
    save(userId: string, { privacy: sent, replaces, madeAt }: Fields) {
      const known = read(userId);
      assertUnchanged(known.privacy, replaces);
      const privacy = cleanPrivacy(sent);
      assertWeight(privacy, 'privacy');
      // Of a later time than now, the devices that know it would say it again after every other change.
      const at = Math.min(numberOr(madeAt, Infinity), Math.max(now(), known.at + 1));
      store.putPrivacy(userId, { ...privacy, at });
      return { privacy, at };
    },
  };
}
