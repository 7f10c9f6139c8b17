/** Builds the new form of an edited message, for every sort of chat. Whatever the edit doesn't name stays as it was. */
import { type Fields, homeOf, isFields, nonEmpty, numberOr } from '@tarvesk/wire';
import type { AttachmentRecord, TextInner } from '../types/inner.ts';

/** Fields of a message with an attachment that don't describe its file. */
const ENVELOPE = ['t', 'msgId', 'sts', 'rt', 'fw', 'mn', 'silent', 'sec', 'ctx', 'from', 'a', 's', 'au'];
const REPLACED = ['caption', 'editedAt', 'fwdFrom', 'fwdChat', '_origin'];
const NOT_FILE: ReadonlySet<string> = new Set([...ENVELOPE, ...REPLACED]);

function fileOf(old: Fields, author: string): AttachmentRecord | null {
  const file = old.t === 'att' ? old : old.att;
  if (!isFields(file)) return null;
  const kept = Object.entries(file).filter(([name]) => !NOT_FILE.has(name));
  // The edited message has to name the homeserver that has the file. If the old one names none, it is the first
  // author's.
  return { origin: homeOf(author), ...Object.fromEntries(kept) } as AttachmentRecord;
}

/** `old`: the message before the edit. Older clients accept only texts as edits, so a file goes inside the text. */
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

/** Turns an edit that has a file inside its text back into an attachment. */
export function wholeForm(obj: Fields): Fields {
  if (obj.t !== 'text' || !isFields(obj.att)) return obj;
  const { att, body, ...about } = obj;
  return { ...att, ...about, t: 'att', caption: body };
}
