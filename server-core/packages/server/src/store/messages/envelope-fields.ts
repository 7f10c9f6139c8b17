/** Fields that SQL reads from stored envelopes. Queries and the index of the history must use the same texts. */

/**
 * Reads a field of a JSON column. An unreadable text gives NULL, where it would otherwise make the whole query fail.
 */
export const member = (column: string, name: string): string =>
  `CASE WHEN json_valid(${column}) THEN ${column} ->> '$.${name}' END`;

export const SENDER = member('envelope', 'from');
/** The sender of a row that was found by a message id. It comes from an index, since the message may have megabytes. */
export const KNOWN_SENDER = `(SELECT ${SENDER} FROM history AS known INDEXED BY idx_hist_chats
  WHERE known.userId = history.userId AND known.seq = history.seq)`;
/** The person to whom the user wrote, in a copy for the user's own devices. */
export const CHAT_PEER = member('envelope', 'sp');
