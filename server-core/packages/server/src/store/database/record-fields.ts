/** Fields that SQL reads from stored JSON records. Queries and indexes must use the same texts. */
import { FEDERATION } from '@tarvesk/wire';
import { member } from '../messages/envelope-fields.ts';

/** Fields of a room's record. */
export const ROOM_OWNER = member('data', 'owner');
export const ROOM_PRIVACY = member('data', 'privacy');
export const ROOM_PERIOD = member('data', 'retention');

/** Fields of an account's record. */
export const DELETION_DUE = member('data', 'deletion.at');
export const LEGACY = member('data', 'legacy');

/**
 * The id, deletion mark and section of a post, as a JSON list. The index over post numbers holds them, so that lists of
 * posts read no ciphertext. After a change of this text, large homeservers take longer for their next start: the index
 * is built anew.
 */
export const POST_HEAD =
  "CASE WHEN json_valid(data) THEN json_extract(data, '$.msgId', '$.del', '$.sec') ELSE '[]' END";

/** The domain of the person to whom a user has written. */
export const PEER_DOMAIN = "lower(substr(peer, instr(peer, ':') + 1))";

/** The line of a request that waits for another homeserver. Requests of one line are sent in their order. */
export const LINE = "substr(payer, 1, instr(payer || '>', '>') - 1)";

/**
 * Requests that wait longer than others for a silent homeserver, since nothing else would ever tell it: deletions,
 * auto-delete periods, invitations, and news for trustees.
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
/** The same test as `isLasting`, in SQL. */
export const LASTS = `path IN (${LASTING.map((path) => `'${path}'`).join()})`;
