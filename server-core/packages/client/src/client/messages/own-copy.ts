/** What the user's devices keep of a message that he has sent: its content, and who has got it. */
import { type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';

/** The row with this id, and those just after it. */
const rowsAt = async (c: Client, id: string): Promise<readonly ClientEvent[]> =>
  (await c.getHistoryPage({ around: id, lb: 1, la: 5 })).rows;

/**
 * The copy of a message that the user has sent to this chat; null: there is none. Posts have their copies under another id than
 * texts: else one in a closed section would pass for a text that all members have got.
 */
export async function ownCopyOf(
  c: Client,
  chat: string,
  msgId: string,
  copyId = msgId,
): Promise<EventOf<'sync-sent'> | null> {
  for (const row of await rowsAt(c, copyId)) {
    const isIt = row.kind === 'sync-sent' && row.msgId === copyId && row.inner?.msgId === msgId;
    if (isIt && (row.roomId ?? row.peer ?? chat) === chat) return row;
  }
  return null;
}

/** Finds the copy also while it waits to be sent: without it an edit would take the file away. Empty: there is none. */
async function sentCopyOf(c: Client, chat: string, msgId: string, copyId = msgId): Promise<Fields> {
  const copy = c.unsent
    .map(({ body }) => fieldsOf(body))
    .find((body) => body.selfsync && body.msgId === copyId);
  return copy ? fieldsOf(c.sync.open(copy.selfsync)) : { ...(await ownCopyOf(c, chat, msgId, copyId)) };
}

export async function sentForm(...message: Parameters<typeof sentCopyOf>): Promise<Fields | null> {
  const { inner } = await sentCopyOf(...message);
  return isFields(inner) ? inner : null;
}

/** The new root keys of readers that the user has not accepted. A copy notes them, and may then be sent to those readers again. */
export function newRootsOf(c: Client, readers: readonly string[]): { newRoots?: Record<string, string> } {
  const changed = readers.filter((userId) => c.devices.newSince(userId) > 0);
  if (changed.length === 0) return {};
  return { newRoots: Object.fromEntries(changed.map((userId) => [userId, c.devices.rootOf(userId)])) };
}

/** False for a message that went to another root of the peer, until the user accepts the new one. */
export async function mayHave(
  c: Client,
  peerId: string,
  { msgId = '' }: Inner,
  chat = peerId,
): Promise<boolean> {
  // Only a request for the peer's devices shows that the root has changed.
  await c.messages.targetsFor(peerId);
  if (c.devices.newSince(peerId) === 0) return true;
  const { newRoots } = await sentCopyOf(c, chat, msgId);
  return fieldsOf(newRoots)[peerId] === c.devices.rootOf(peerId);
}

/** The form of a message in the user's chat with himself, which holds the message and no copy of it. */
export async function noteForm(c: Client, msgId: string): Promise<Fields | null> {
  const rows = await rowsAt(c, msgId);
  const note = rows.find((row) => row.msgId === msgId && row.from === c.userId && !row.roomId);
  if (note?.kind === 'attachment') return { ...note.attachment };
  if (note?.kind !== 'text') return null;
  const { sts, silent, reply: rt, mentions: mn, fwdFrom: from, fwdChat: chat } = note;
  return { sts, silent, rt, mn, fw: from && { from, ...(chat && { chat }) } };
}

/** Members who joined a group later read nothing older. Copies of earlier versions name nobody: then all members count. */
export const hasGot = ({ readers }: EventOf<'sync-sent'>, userId: string): boolean =>
  readers?.includes(userId) ?? true;
