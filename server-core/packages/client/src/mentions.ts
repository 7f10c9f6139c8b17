/** Mentions of users in room messages: finds, offers, inserts and shows them. */
export const MAX_MENTIONS = 50;
/** Stands for everyone in the room in a list of mentioned users. */
export const ALL_REF = '*';

export interface MemberIndex {
  /** Members by the part of their id before the colon, in lower case. */
  readonly byLocal: ReadonlyMap<string, readonly string[]>;
  readonly ids: ReadonlySet<string>;
}

export interface MentionToken {
  /** The text after the "@". */
  readonly token: string;
  readonly start: number;
  readonly end: number;
}

export interface MentionQuery {
  readonly q: string;
  readonly start: number;
  readonly end: number;
}

export interface MentionCandidate {
  readonly id: string;
  readonly local: string;
  /** The member's display name; empty when it is the same as `local`. */
  readonly name: string;
  readonly rank: number;
  readonly token?: string;
  readonly all?: true;
}

interface CandidateOptions {
  /** The user's own id: he is not offered himself. */
  readonly me?: string;
  readonly limit?: number;
  /** The label of the row that mentions everyone. Without a label there is no such row. */
  readonly allLabel?: string;
}

export type MentionPiece =
  | { readonly t: 'text'; readonly s: string }
  | { readonly t: 'mention'; readonly s: string; readonly userId: string };

const ALL_WORDS = ['все', 'всем', 'всех', 'all', 'here', 'everyone', 'channel'];
const USER_ID = /^[^\s@]+:[^\s@:]+$/;
/** An "@" after a letter or digit belongs to an e-mail address, and begins no mention. */
const SIGN = '(?<![\\p{L}\\p{N}_@])@';
const TOKEN = new RegExp(`${SIGN}([\\p{L}\\p{N}_.-]{1,64}(?::[\\p{L}\\p{N}.-]{1,128})?)`, 'gu');
const TYPED = new RegExp(`${SIGN}([\\p{L}\\p{N}_.-]{0,64}(?::[\\p{L}\\p{N}.-]{0,128})?)$`, 'u');

const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';

export const localOf = (userId: string): string => userId.split(':', 1)[0] ?? '';

export const isAllToken = (token: string): boolean => ALL_WORDS.includes(localOf(token.toLowerCase()));

/** Reads a list of mentioned users. Gives its valid entries, at most 50, or null when there are none. */
export function mentionsRef(list: unknown): string[] | null {
  if (!Array.isArray(list)) return null;
  const mentions = new Set<string>();
  for (const entry of list) {
    const id = asText(entry).trim().slice(0, 256);
    if (id === ALL_REF || USER_ID.test(id)) mentions.add(id);
    if (mentions.size === MAX_MENTIONS) break;
  }
  return mentions.size > 0 ? [...mentions] : null;
}

export function memberIndex(members: readonly string[]): MemberIndex {
  const ids = new Set(members.filter(Boolean));
  const byLocal = new Map<string, string[]>();
  for (const id of ids) {
    const local = localOf(id).toLowerCase();
    const namesakes = byLocal.get(local);
    if (namesakes) namesakes.push(id);
    else byLocal.set(local, [id]);
  }
  return { byLocal, ids };
}

/** Members with the same short name. None when the host has saved the index as JSON, which loses its maps. */
function namesakesOf(userId: string, index: MemberIndex): readonly string[] {
  const whole = index?.byLocal instanceof Map && index.ids instanceof Set;
  return (whole && index.byLocal.get(localOf(userId).toLowerCase())) || [];
}

/** The text that mentions a member: the short name, or the full id when several members share that name. */
export function mentionText(userId: string, index: MemberIndex): string {
  if (userId === ALL_REF) return '@все';
  return `@${namesakesOf(userId, index).length > 1 ? userId : localOf(userId)}`;
}

export const mentionTokens = (text: string): MentionToken[] =>
  Array.from(text.matchAll(TOKEN), ({ 0: written, 1: token = '', index: start }) => ({
    token,
    start,
    end: start + written.length,
  }));

export function resolveToken(token: string, index: MemberIndex): string | null {
  const namesakes = namesakesOf(token, index);
  if (!token.includes(':')) return namesakes.length === 1 ? (namesakes[0] ?? null) : null;
  const wanted = token.toLowerCase();
  return namesakes.find((id) => id.toLowerCase() === wanted) ?? null;
}

/** The list of mentioned users to send with a text; null when it mentions nobody. */
export function resolveMentions(text: string, index: MemberIndex): string[] | null {
  const resolved = mentionTokens(text).map(({ token }) =>
    isAllToken(token) ? ALL_REF : resolveToken(token, index),
  );
  return mentionsRef(resolved);
}

/** The mention that the user is typing at the caret, or null. */
export function mentionQuery(text: string, caret: number = text.length): MentionQuery | null {
  const end = Math.max(0, Math.min(caret, text.length));
  const typed = TYPED.exec(text.slice(0, end));
  return typed && { q: typed[1] ?? '', start: typed.index, end };
}

function everyoneRow(needle: string, label: string): MentionCandidate | null {
  if (!ALL_WORDS.some((word) => word.startsWith(needle))) return null;
  const word = /^[a-z]/.test(needle) ? 'all' : 'все';
  return { id: ALL_REF, local: word, name: label, token: `@${word}`, all: true, rank: -1 };
}

const byPlace = (a: MentionCandidate, b: MentionCandidate): number =>
  a.rank - b.rank || a.local.localeCompare(b.local) || (a.id < b.id ? -1 : 1);

export function mentionCandidates(
  q: string,
  members: readonly string[],
  nameOf?: ((userId: string) => string | null | undefined) | null,
  { me, limit = 8, allLabel }: CandidateOptions = {},
): MentionCandidate[] {
  const needle = q.toLowerCase();
  const everyone = allLabel ? everyoneRow(needle, allLabel) : null;
  const rows = everyone ? [everyone] : [];
  for (const id of new Set(members)) {
    if (!id || id === me) continue;
    const local = localOf(id);
    const name = nameOf?.(id) || '';
    const haystacks = [local, name, id].map((text) => text.toLowerCase());
    if (!haystacks.some((text) => text.includes(needle))) continue;
    const first = needle !== '' && haystacks.some((text) => text.startsWith(needle));
    rows.push({ id, local, name: name === local ? '' : name, rank: first ? 0 : 1 });
  }
  return rows.sort(byPlace).slice(0, limit);
}

/** Puts the chosen mention in the place of what the user has typed of it. */
export function insertMention(
  text: string,
  query: MentionQuery,
  userId: string,
  index: MemberIndex,
  token?: string,
): { text: string; caret: number } {
  const before = `${text.slice(0, query.start)}${token || mentionText(userId, index)} `;
  return { text: before + text.slice(query.end), caret: before.length };
}

export function mentionsMe(
  msg: { readonly mentions?: unknown; readonly text?: unknown } | null | undefined,
  me: string | null | undefined,
): boolean {
  if (!msg || !me) return false;
  if (Array.isArray(msg.mentions) && (msg.mentions.includes(me) || msg.mentions.includes(ALL_REF)))
    return true;
  const own = [me.toLowerCase(), localOf(me).toLowerCase()];
  return mentionTokens(asText(msg.text)).some(
    ({ token }) => own.includes(token.toLowerCase()) || isAllToken(token),
  );
}

/** The users in a message's own list of mentions, by their full id and by their short name. */
function namedIn(mentions: unknown): ReadonlyMap<string, string> {
  const named = new Map<string, string>();
  for (const id of Array.isArray(mentions) ? mentions.map(asText) : []) {
    for (const name of [id.toLowerCase(), localOf(id).toLowerCase()])
      if (!named.has(name)) named.set(name, id);
  }
  return named;
}

export function splitMentions(text: string, index: MemberIndex, mentions?: unknown): MentionPiece[] {
  const named = namedIn(mentions);
  const pieces: MentionPiece[] = [];
  let done = 0;
  for (const { token, start, end } of mentionTokens(text)) {
    const userId = isAllToken(token)
      ? ALL_REF
      : (resolveToken(token, index) ?? named.get(token.toLowerCase()));
    if (!userId) continue;
    if (start > done) pieces.push({ t: 'text', s: text.slice(done, start) });
    pieces.push({ t: 'mention', s: text.slice(start, end), userId });
    done = end;
  }
  if (done < text.length) pieces.push({ t: 'text', s: text.slice(done) });
  return pieces;
}
