/** Finds the copy that the user's devices keep of a sent message: its content, and who has got it. */
import { type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';

/** The row with this id in the user's history, and a few rows after it. */
const rowsAt = async (c: Client, id: string): Promise<readonly ClientEvent[]> =>
  (await c.getHistoryPage({ around: id, lb: 1, la: 5 })).rows;

/**
 * The copy of a message that the user has sent to this chat; null: there is none. Copies of posts have ids of their
 * own. Else a post in a closed section would pass for a text that all members have got.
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

/** Finds the copy also while it waits in the outbox: without a copy, an edit would lose the file. Empty: there is none. */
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

/** The readers who get a message under a new root key that isn't accepted yet. With that key they may get it again. */
export function newRootsOf(c: Client, readers: readonly string[]): { newRoots?: Record<string, string> } {
  const changed = readers.filter((userId) => c.devices.newSince(userId) > 0);
  if (changed.length === 0) return {};
  return { newRoots: Object.fromEntries(changed.map((userId) => [userId, c.devices.rootOf(userId)])) };
}

/** Whether the message may be sent to the peer again. After a change of the peer's root key, the user has to accept it. */
export async function mayHave(
  c: Client,
  peerId: string,
  { msgId = '' }: Inner,
  chat = peerId,
): Promise<boolean> {
  // The peer's device list shows whether the root key has changed, so it is read first.
  await c.messages.targetsFor(peerId);
  if (c.devices.newSince(peerId) === 0) return true;
  const { newRoots } = await sentCopyOf(c, chat, msgId);
  return fieldsOf(newRoots)[peerId] === c.devices.rootOf(peerId);
}

/** The content of a message in Favourites. Of those there is no copy: the history has the message itself. */
export async function noteForm(c: Client, msgId: string): Promise<Fields | null> {
  const rows = await rowsAt(c, msgId);
  const note = rows.find((row) => row.msgId === msgId && row.from === c.userId && !row.roomId);
  if (note?.kind === 'attachment') return { ...note.attachment };
  if (note?.kind !== 'text') return null;
  const { sts, silent, reply: rt, mentions: mn, fwdFrom: from, fwdChat: chat } = note;
  return { sts, silent, rt, mn, fw: from && { from, ...(chat && { chat }) } };
}

/** Whether a member has got the message: those who joined later haven't. Old copies name no readers, so all count. */
export const hasGot = ({ readers }: EventOf<'sync-sent'>, userId: string): boolean =>
  readers?.includes(userId) ?? true;
