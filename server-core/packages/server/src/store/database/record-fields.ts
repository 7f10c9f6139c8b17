/** What the database itself reads in stored records: queries and indexes share these texts. */
import { FEDERATION, type Fields, fieldsOf } from '@tarvesk/wire';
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

/**
 * Of a request that waits for another homeserver: those of one user go out in their order, and so do the notices that name none.
 */
export const LINE = "substr(payer, 1, instr(payer || '>', '>') - 1)";

const LASTING = ['delete', 'delete-request', 'conv-purge', 'media-purge', 'dm-retention', 'invite'].map(
  (name) => FEDERATION + name,
);
const ROOM_EVENT = `${FEDERATION}channel-evt`;
/**
 * Whether a request that waits for another homeserver tells what nobody would tell it later: what is gone or goes one day, and who
 * is in a room.
 */
export const isLasting = ({ path, body }: { path: string; body: Fields }): boolean =>
  LASTING.includes(path) || (path === ROOM_EVENT && fieldsOf(body.ev).type === 'kicked');
/** The same of a stored one. */
export const LASTS = `CASE WHEN path IN (${LASTING.map((path) => `'${path}'`).join()}) THEN 1
  WHEN path = '${ROOM_EVENT}' THEN body ->> '$.ev.type' IS 'kicked' ELSE 0 END`;
