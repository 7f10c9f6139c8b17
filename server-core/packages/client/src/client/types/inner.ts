/** What is sealed in an end-to-end encrypted message, as this client writes it: a union by its tag `t`. */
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

/** What the sender's app tells about a file. */
export interface FileFacts {
  filename?: string;
  mime?: string;
  voice?: boolean;
  videoNote?: boolean;
  /** The length of a recording, in seconds. */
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
  /** Set when only one entry of the Favourites uses the file. */
  favOwn?: unknown;
  /** The file from which this copy for the Favourites was made. */
  favSrc?: string;
  drive?: unknown;
  /** The host's notes about the file's copy on the distributed drive. */
  driveMiss?: unknown;
  driveTries?: unknown;
  /** The domain that holds the file. The receiver's client sets it. */
  _origin?: string | null;
}

/** `u`: from when on the text may be read; `c`: when it was sealed. Both in ms. */
export interface TimeLock {
  u: number;
  c: number;
}

/** The file of a gift's animation: its hash and its type. */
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
  /** In the edit of a caption: the file to which it belongs. */
  att?: AttachmentRecord;
  /** In an edit by somebody else: the author of the message. */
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

/** A gift, as the wallet service describes it. */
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

/** A greeting that begins a new session. `want` names messages that the sender could not read. */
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
