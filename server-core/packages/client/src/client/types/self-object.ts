/** What the user's devices tell each other, sealed with a key that only they have: a union by its tag `t`. */
import type { OwnWords } from '../devices/contacts/words.ts';
import type { Inner, LinkPreviewCard, PinInner, ReactionInner } from './inner.ts';
import type { EpochKey } from './keys.ts';

interface EditCopy {
  msgId: string;
  body: string;
  editedAt: number;
  preview: LinkPreviewCard | null;
  sec?: string;
}

type PinCopy = Pick<PinInner, 'target' | 'on' | 'from' | 'at'>;
type PeerKey = Pick<EpochKey, 'id' | 'key' | 'createdAt'> & Partial<EpochKey>;

/** Archived chats: chat id to the time and whether the chat stays archived. */
export type ArchiveMap = Record<string, { at: number; keep: boolean }>;

interface SelfFields {
  'sync-sent': {
    to?: string;
    roomId?: string;
    inner: Inner;
    sched?: true;
    /** The members to whom the message was sent. Set in groups that share no key. */
    readers?: readonly string[];
    /** By user id, the new root keys of readers that the user had not accepted yet when the message was sent. */
    newRoots?: Record<string, string>;
  };
  'sync-read': { peer: string };
  'sync-edit': { to?: string; roomId?: string; inner: EditCopy };
  'sync-pin': { to: string; inner: PinCopy };
  'sync-reaction': { to: string; inner: Omit<ReactionInner, 't'> };
  'sync-receipt': { peer: string; msgIds: string[]; status: 'read'; at: number };
  cmseen: { seen: object };
  draft: { peer: string; roomId: string | null; text: string };
  alias: { peer: string; name: string };
  avatar: { peer: string; uri: unknown };
  retention: { peer: string; ttl: string };
  'fav-folders': { folders: unknown[] };
  'fav-move': { msgId: string; folderId: string | null };
  archive: { map: ArchiveMap };
  'archive-req': {};
  'chat-bg': { scope: string; bg: unknown };
  'ek-mine': { keys: EpochKey[] } & Partial<OwnWords>;
  'ek-peer': { owner: string; keys: PeerKey[] };
  'ek-request': { owner: string; ids: string[] };
  'gk-keyreq': { roomId: string; dev: string | null };
  /** `by`: for each epoch whose key is not proven yet, the identity key that wrapped it. */
  'gk-key': {
    roomId: string;
    keys: Record<string, string>;
    by?: Record<string, string>;
    made?: Record<string, number>;
    makers?: Record<string, string>;
    /** Set when the room or section is not open to everybody. */
    closed?: number;
  };
  'gk-lock': { roomId: string; rec: unknown };
  'app-lock': {};
  'call-taken': { peer: string; callId: string; how: 'answer' | 'decline' };
}

/** `at` is the time of the change, by the homeserver's clock. A setting without it gets the present time. */
export type SelfObject = {
  [T in keyof SelfFields]: { t: T; msgId?: string; at?: number } & SelfFields[T];
}[keyof SelfFields];
