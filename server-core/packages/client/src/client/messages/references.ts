/** Shapes what one message says about another: replies, forwards, time locks and gifts. */
import { cutOr, type Fields, homeOf, idIn, isFields, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import type { SentCopy } from '../types/events.ts';
import type { ForwardRef, Gift, GiftAnimation, LinkPreviewCard, ReplyRef, TimeLock } from '../types/inner.ts';

const REPLY_SNIPPET = 160;
const MAX_GIFT_NAME = 64;
const ANIMATIONS = ['lottie', 'gif', 'webp'];

/** The last time that a date can hold, ms: hosts that format a later one fail. */
const LAST_TIME = 8.64e15;

export function timeOf(value: unknown): number | null {
  const time = numberOr(value, 0);
  return time > 0 && time <= LAST_TIME ? time : null;
}

const cut = (value: unknown, max: number): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).slice(0, max) : '';

export const oneLine = (value: unknown, max: number): string =>
  textOr(value, '').replace(/\s+/g, ' ').trim().slice(0, max);

function replySource(src: unknown): ReplyRef['src'] {
  if (!isFields(src) || !src.room) return undefined;
  const name = oneLine(src.name, 64);
  const kind = src.kind === 'channel' || src.kind === 'group' ? src.kind : undefined;
  return { room: cut(src.room, 128), ...(name && { name }), ...(kind && { kind }) };
}

/** The reply reference to send, from the host's description of the quoted message. */
export function replyRef(quoted: unknown): ReplyRef | null {
  if (!isFields(quoted) || !quoted.id) return null;
  const from = cut(quoted.from, 128);
  const text = oneLine(quoted.text, REPLY_SNIPPET);
  const kind = cut(quoted.kind, 16);
  const src = replySource(quoted.src);
  return {
    id: cut(quoted.id, 64),
    ...(from && { from }),
    ...(text && { text }),
    ...(kind && { kind }),
    ...(src && { src }),
  };
}

export function fwdRef(origin: unknown): ForwardRef | null {
  if (!isFields(origin) || !origin.from) return null;
  const chat = oneLine(origin.chat, 120);
  return { from: cut(origin.from, 200), ...(chat && { chat }) };
}

/** A received forward reference as members of an event. */
export function fwdOut(fw: unknown): { fwdFrom?: string; fwdChat?: string | null } {
  if (!isFields(fw) || typeof fw.from !== 'string') return {};
  return {
    fwdFrom: fw.from.slice(0, 200),
    fwdChat: cutOr(fw.chat, 120, null),
  };
}

/** What a pin says about the pinned message, as members of an event. */
export const pinOut = ({ target, on, from, at }: Fields) => ({
  target: cutOr(target, 128, null),
  on: Boolean(on),
  author: cutOr(from, 200, null),
  at: timeOf(at) ?? Date.now(),
});

export const reactionOut = ({ target, emoji, on, paid }: Fields) => ({
  target: idIn(target),
  emoji: idIn(emoji),
  on: Boolean(on),
  paid: numberOr(paid, 0),
});

interface Types {
  string: string;
  number: number;
}

/** Leaves out members of a wrong type: the peer may have written anything, and hosts rely on the types. */
export function typed<Shape extends Readonly<Record<string, keyof Types>>>(
  obj: Fields,
  shape: Shape,
): Fields & { [Name in keyof Shape]?: Types[Shape[Name]] } {
  const fits = ([name, value]: [string, unknown]): boolean =>
    !Object.hasOwn(shape, name) || typeof value === shape[name];
  return Object.fromEntries(Object.entries(obj).filter(fits)) as ReturnType<typeof typed<Shape>>;
}

const ATTACHMENT = {
  filename: 'string',
  mime: 'string',
  caption: 'string',
  albumId: 'string',
  size: 'number',
  w: 'number',
  h: 'number',
  dur: 'number',
} as const;

/** Characters that reverse the text after them. With one, the program "x\u202Efdp.exe" is shown as "xexe.pdf". */
const DIRECTIONS = /\p{Bidi_Control}/gu;

/** Files of these types may hold scripts. Opened in a host's page, such a script would read the user's keys. */
const SCRIPTED = /\b(?:html|xml)\b/i;

/** The file of a message, for `fetchAttachment`. */
export const attachmentOf = (obj: Fields, from: string) => ({
  ...typed(obj, ATTACHMENT),
  ...(typeof obj.filename === 'string' && { filename: obj.filename.replace(DIRECTIONS, '') }),
  ...(SCRIPTED.test(textOr(obj.mime, '')) && { mime: 'application/octet-stream' }),
  mediaId: textOr(obj.mediaId, ''),
  key: textOr(obj.key, ''),
  nonce: textOr(obj.nonce, ''),
  _origin: nonEmpty(obj.origin) ?? nonEmpty(homeOf(from)),
});

/** A web address. Hosts open it at a click, and a script in its place would read the user's keys. */
const pageOf = (url: unknown): string | undefined => /^(?:https?:|www\.).*/is.exec(textOr(url, ''))?.[0];

export const cardOf = (card: unknown): LinkPreviewCard | null =>
  isFields(card) ? typed({ ...card, url: pageOf(card.url) }, { url: 'string', title: 'string' }) : null;

export const sentCopy = (inner: unknown): SentCopy | null =>
  isFields(inner) ? typed(inner, { t: 'string', msgId: 'string', body: 'string', sts: 'number' }) : null;

/** The copy of an own sent message, with its forward reference in the form that events have. */
export function syncInnerFwd(inner: Fields): Fields {
  if (!inner.fw || inner.fwdFrom) return inner;
  const forwarded = fwdOut(inner.fw);
  return forwarded.fwdFrom ? { ...inner, ...forwarded } : inner;
}

/** Reads the time lock of a text. Null: the text has none. */
export function tlMeta(tl: unknown): TimeLock | null {
  if (!isFields(tl)) return null;
  const u = timeOf(Number(tl.u));
  return u ? { u, c: Number(tl.c) || 0 } : null;
}

const giftAnimOk = (anim: unknown): anim is GiftAnimation =>
  isFields(anim) &&
  typeof anim.h === 'string' &&
  /^[0-9a-f]{40}$/.test(anim.h) &&
  typeof anim.t === 'string' &&
  ANIMATIONS.includes(anim.t);

/** What a message tells of its gift. Peers read the fields in this order. */
export const giftOf = ({ emoji, name, price, msg, anon, nameEn, anim }: Fields): Gift => ({
  emoji,
  name,
  price,
  msg: textOr(msg, ''),
  anon: Boolean(anon),
  ...(nameEn ? { nameEn: cutOr(nameEn, MAX_GIFT_NAME, '') } : {}),
  ...(giftAnimOk(anim) && { anim: { h: anim.h, t: anim.t } }),
});
