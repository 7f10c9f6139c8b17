/** What a user allows others; each save replaces the whole record, so a missing field returns to its default. */
import { fieldsOf, isUserId } from '@tarvesk/wire';
import { type Audience, MEDIA_KINDS, type PrivacySettings } from '../store/index.ts';

const MAX_LISTED = 500;

export const NEVER_SAVED: PrivacySettings = {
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
  return [...new Set(ids)].slice(0, MAX_LISTED);
}

export function cleanPrivacy(sent: unknown): PrivacySettings {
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
