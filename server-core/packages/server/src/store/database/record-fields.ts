/** What the database itself reads in stored records: queries and indexes share these texts. */
import { FEDERATION } from '@tarvesk/wire';
import { member } from '../messages/envelope-fields.ts';

/** In a room's record. */
export const ROOM_OWNER = member('data', 'owner');
export const ROOM_PRIVACY = member('data', 'privacy');
export const ROOM_PERIOD = member('data', 'retention');

/** In an account's record. */
export const DELETION_DUE = member('data', 'deletion.at');
export const LEGACY = member('data', 'legacy');

/**
 * Id, deletion mark and section of a stored post as a JSON list. The index of the numbers holds it, so that lists of
 * them open no ciphertext. A change here builds that index anew, and large servers start later for it.
 */
export const POST_HEAD =
  "CASE WHEN json_valid(data) THEN json_extract(data, '$.msgId', '$.del', '$.sec') ELSE '[]' END";

/** Of the user to whom somebody has written. */
export const PEER_DOMAIN = "lower(substr(peer, instr(peer, ':') + 1))";

/** Of a request that waits for another homeserver: those of one line go out in their order. */
export const LINE = "substr(payer, 1, instr(payer || '>', '>') - 1)";

/**
 * Requests that wait longer for a silent homeserver, since nobody would tell it later: what is gone or goes one day, who was
 * invited, and what trustees have to know.
 */
const LASTING = [
  'delete',
  'delete-request',
  'conv-purge',
  'media-purge',
  'dm-retention',
  'invite',
  'legacy-evt',
].map((name) => FEDERATION + name);
export const isLasting = (path: string): boolean => LASTING.includes(path);
/** The same of a stored one. */
export const LASTS = `path IN (${LASTING.map((path) => `'${path}'`).join()})`;
