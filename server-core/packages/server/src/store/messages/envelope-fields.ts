/** What the database itself reads in stored envelopes, as texts that queries and the history's index share. */

/** A member of a JSON column; NULL where the text is unreadable, which would otherwise fail the whole statement. */
export const member = (column: string, name: string): string =>
  `CASE WHEN json_valid(${column}) THEN ${column} ->> '$.${name}' END`;

export const SENDER = member('envelope', 'from');
/** The same where rows are found by a message's id: from the index, for anybody may have sent megabytes under it. */
export const KNOWN_SENDER = `(SELECT ${SENDER} FROM history AS known INDEXED BY idx_hist_chats
  WHERE known.userId = history.userId AND known.seq = history.seq)`;
/** On a copy for the sender's own devices: the peer of the chat it belongs to. */
export const CHAT_PEER = member('envelope', 'sp');
