/** Fields that SQL reads from stored envelopes. Queries and the index of the history must use the same texts. */

/**
 * Reads a field of a JSON column. An unreadable text gives NULL, where it would otherwise make the whole query fail.
 */
export const member = (column: string, name: string): string =>
  `CASE WHEN json_valid(${column}) THEN ${column} ->> '$.${name}' END`;

export const SENDER = member('envelope', 'from');
/** The sender of a row that was found by a message's id, read from the index: anybody may have sent megabytes under that id. */
export const KNOWN_SENDER = `(SELECT ${SENDER} FROM history AS known INDEXED BY idx_hist_chats
  WHERE known.userId = history.userId AND known.seq = history.seq)`;
/** The peer of the chat that a copy for own devices belongs to. */
export const CHAT_PEER = member('envelope', 'sp');
