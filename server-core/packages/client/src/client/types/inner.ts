/** The plaintext of every end-to-end message, a union by its tag `t`, as this client writes it. */
export interface LinkPreviewCard {
  url?: string;
  title?: string;
  [field: string]: unknown;
}

export interface ReplyRef {
  id: string;
  from?: string;
  text?: string;
  kind?: string;
  src?: { room: string; name?: string; kind?: 'channel' | 'group' };
}

export interface ForwardRef {
  from: string;
  chat?: string;
}

/** What the sender's host says of a file. */
export interface FileFacts {
  filename?: string;
  mime?: string;
  voice?: boolean;
  videoNote?: boolean;
  /** Seconds. */
  dur?: number;
  wave?: unknown[];
  albumId?: string;
  albumCount?: number;
  albumIdx?: number;
  caption?: string;
  w?: number;
  h?: number;
}

export interface AttachmentRecord extends FileFacts {
  mediaId: string;
  key: string;
  nonce: string;
  size?: number;
  enc?: number;
  thumb?: unknown;
  tiny?: unknown;
  origin?: string | null;
  /** The blob belongs to this entry of Favourites alone. */
  favOwn?: unknown;
  /** The blob that a copy for Favourites was made from. */
  favSrc?: string;
  drive?: unknown;
  /** A host's notes about its drive copy. */
  driveMiss?: unknown;
  driveTries?: unknown;
  /** Set by the receiver: the domain that holds the blob. */
  _origin?: string | null;
}

/** When the text may be read, and when it was sealed, ms. */
export interface TimeLock {
  u: number;
  c: number;
}

/** The animation file: its hash and its type. */
export interface GiftAnimation {
  h: string;
  t: string;
}

interface InnerBase {
  msgId?: string;
  sts?: number;
}

export interface TextInner extends InnerBase {
  t: 'text';
  body: string;
  preview?: LinkPreviewCard;
  silent?: boolean;
  rt?: ReplyRef;
  fw?: ForwardRef;
  mn?: string[];
  edit?: true;
  editedAt?: number;
  /** In an edit: the file that the text is the caption of. */
  att?: AttachmentRecord;
  /** In an edit by somebody else: who wrote the message. */
  au?: string;
  tl?: TimeLock;
  sec?: string;
  /** In signed posts of rooms: the author, the author's key with its certificate, and the signature. */
  from?: string;
  a?: { pub: string; cert: string };
  s?: string;
}

interface TimeLockOpenInner extends InnerBase {
  t: 'tl-open';
  ref: string;
  body: string;
  preview?: LinkPreviewCard;
}

export interface AttachmentInner extends InnerBase, AttachmentRecord {
  t: 'att';
  rt?: ReplyRef;
  fw?: ForwardRef;
  sec?: string;
  silent?: boolean;
}

/** What the gift is, in the wallet service's words. */
export interface Gift {
  emoji: unknown;
  name: unknown;
  price: unknown;
  msg: string;
  anon: boolean;
  nameEn?: string;
  anim?: GiftAnimation;
}

export interface GiftInner extends InnerBase, Gift {
  t: 'gift';
}

interface SysInner extends InnerBase {
  t: 'sys';
  sys: string;
  ttl: string;
  by: string;
  at: number;
}

interface CallInner extends InnerBase {
  t: 'call';
  event: 'offer' | 'answer' | 'hangup';
  callId: string;
  [field: string]: unknown;
}

export interface ReactionInner extends InnerBase {
  t: 'reaction';
  target: string;
  emoji?: string;
  on?: boolean;
  paid?: number;
  at?: number;
}

export interface PinInner extends InnerBase {
  t: 'pin';
  target: string;
  on: boolean;
  from: string | null;
  at: number;
}

/** A session ping; `want` names messages that the sender could not read. */
interface HandshakeInner extends InnerBase {
  t: 'hs';
  want?: readonly string[];
}

export type Inner =
  | TextInner
  | TimeLockOpenInner
  | AttachmentInner
  | GiftInner
  | SysInner
  | CallInner
  | ReactionInner
  | PinInner
  | HandshakeInner;
