/** What a message is after an edit, for whatever sort of chat: all that the edit doesn't name stays. */
import { type Fields, fieldsOf, homeOf, isFields, nonEmpty, numberOr } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { AttachmentRecord, TextInner } from '../types/inner.ts';

/** Of a file's object, what is not about the file. */
const ENVELOPE = ['t', 'msgId', 'sts', 'rt', 'fw', 'mn', 'silent', 'sec', 'ctx', 'from', 'a', 's', 'au'];
const REPLACED = ['caption', 'editedAt', 'fwdFrom', 'fwdChat', '_origin'];
const NOT_FILE: ReadonlySet<string> = new Set([...ENVELOPE, ...REPLACED]);

function fileOf(old: Fields, author: string): AttachmentRecord | null {
  const file = old.t === 'att' ? old : old.att;
  if (!isFields(file)) return null;
  const kept = Object.entries(file).filter(([name]) => !NOT_FILE.has(name));
  // Without an origin it lies with its author, who need not be the editor.
  return { origin: homeOf(author), ...Object.fromEntries(kept) } as AttachmentRecord;
}

/** `old`: the object of the message as it was. Older clients take nothing but texts for an edit: a file goes inside. */
export function editedForm(me: string, old: Fields, edit: TextInner): TextInner {
  const author = nonEmpty(old.au) ?? nonEmpty(old.from) ?? me;
  const { rt, fw, mn, silent, sts } = old as Partial<TextInner>;
  const att = fileOf(old, author);
  return {
    ...(numberOr(sts, 0) && { sts }),
    ...(rt && { rt }),
    ...(fw && { fw }),
    ...(mn && { mn }),
    ...(silent && { silent }),
    ...(att && { att }),
    ...(author !== me && { au: author }),
    ...edit,
  };
}

/** The message itself, from an object that came as its edit. */
export function wholeForm(obj: Fields): Fields {
  if (obj.t !== 'text' || !isFields(obj.att)) return obj;
  const { att, body, ...about } = obj;
  return { ...att, ...about, t: 'att', caption: body };
}

/** The row with this id, and those just after it. */
const rowsAt = async (c: Client, id: string): Promise<readonly ClientEvent[]> =>
  (await c.getHistoryPage({ around: id, lb: 1, la: 5 })).rows;

/**
 * What this user's devices know of a message that he has sent there, by the id of that copy; null when there is none. By any other
 * copy, the post of a closed section would pass for a text that all members have got.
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

/** The copy may not have left this device yet: without it an edit would take the file away. */
export async function sentForm(
  c: Client,
  chat: string,
  msgId: string,
  copyId = msgId,
): Promise<Fields | null> {
  const copy = c.unsent
    .map(({ body }) => fieldsOf(body))
    .find((body) => body.selfsync && body.msgId === copyId);
  const { inner } = copy
    ? fieldsOf(c.sync.open(copy.selfsync))
    : ((await ownCopyOf(c, chat, msgId, copyId)) ?? {});
  return isFields(inner) ? inner : null;
}

/** In the chat with oneself the message lies itself, and no copy of it. */
export async function noteForm(c: Client, msgId: string): Promise<Fields | null> {
  const rows = await rowsAt(c, msgId);
  const note = rows.find((row) => row.msgId === msgId && row.from === c.userId && !row.roomId);
  if (note?.kind === 'attachment') return { ...note.attachment };
  if (note?.kind !== 'text') return null;
  const { sts, silent, reply: rt, mentions: mn, fwdFrom: from, fwdChat: chat } = note;
  return { sts, silent, rt, mn, fw: from && { from, ...(chat && { chat }) } };
}

/** Members who came later read nothing older. Copies of earlier versions name nobody: then all members count. */
export const hasGot = ({ readers }: EventOf<'sync-sent'>, userId: string): boolean =>
  readers?.includes(userId) ?? true;
