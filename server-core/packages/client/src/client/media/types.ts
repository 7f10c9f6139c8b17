/** Attachments, for hosts and for other areas of the client. */
import type { Fields } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import type { SendResult } from '../messages/types.ts';
import type { AttachmentRecord, FileFacts } from '../types/inner.ts';
import type { MediaKind } from './kind.ts';

/** Finds and opens a blob on a homeserver. */
export interface UploadedBlob {
  readonly mediaId: string;
  readonly key: string;
  readonly nonce: string;
  /** Sealed in segments; absent: sealed whole. */
  readonly enc?: 2;
}

/**
 * Where a blob is sent: it is copied ahead to the homeservers there, and goes with its message and its chat. Without it the blob
 * stays.
 */
export type MediaGroup = (
  | {
      readonly roomId: string;
      readonly dd: number;
      /** Where the members are at home. */
      readonly homes?: readonly string[];
    }
  | { readonly peer: string }
) & {
  /** The message that is to name it. */
  readonly msgId?: string | undefined;
};

export interface TransferOptions {
  /** Whole percents; 100 only when everything is done. */
  readonly onProgress?: ((percent: number) => void) | null;
  readonly isCancelled?: (() => boolean) | null;
}

export interface ChunkedOptions extends TransferOptions {
  readonly group?: MediaGroup | null;
  /** 2: in segments whatever the size. Absent: by size. Anything else: whole. */
  readonly enc?: number | null;
}

/** A preview picture as part of an attachment. */
export interface Preview extends UploadedBlob {
  readonly size?: number;
  readonly w?: number;
  readonly h?: number;
}

export interface PreviewOptions {
  /** A small JPEG that the host made. */
  readonly thumbBytes?: Uint8Array | null;
  readonly thumbW?: number;
  readonly thumbH?: number;
}

export interface RecordOptions extends Readonly<FileFacts> {
  /** A tiny picture that the recipient sees before anything is downloaded. */
  readonly tiny?: string;
  /** A preview that was already uploaded. */
  readonly thumb?: Preview | null;
}

export interface AttachmentOptions extends RecordOptions, PreviewOptions, TransferOptions {
  /** Chosen by the host in advance, to recognise the echo of its own message. */
  readonly msgId?: string;
  /** In rooms only. */
  readonly reply?: unknown;
  readonly sec?: string | null;
}

export interface ForwardOptions {
  /** For repeated tries: the other side shows it once. */
  readonly msgId?: string;
  readonly fwd?: unknown;
  readonly sec?: string | null;
}

/**
 * The result of a direct send or of a room's. Neither delivered nor queued: the host keeps the message. `sts`: when the upload was
 * done, which is its place in the chat.
 */
export type AttachmentSent = Partial<UploadedBlob> &
  Partial<SendResult> & {
    readonly meta?: AttachmentRecord & { readonly sts?: number };
    readonly [field: string]: unknown;
  };

export interface CallShape {
  readonly active?: boolean;
  readonly video?: unknown;
  /** The call's current and best round-trip time, ms. */
  readonly rtt?: unknown;
  readonly base?: unknown;
}

export interface Availability {
  readonly ok: boolean;
  /** Null: cannot be told now. */
  readonly server: boolean | null;
  readonly drive: boolean | null;
}

export type MediaPolicy = Partial<Record<MediaKind, boolean>>;

/** Optional host functions: on phones the built-in decryption would hold up the screen. */
export interface NativeDecryption {
  blobDecryptV2?(
    key: Uint8Array,
    nonce: Uint8Array,
    ciphertext: Uint8Array,
    size: number | undefined,
  ): Uint8Array | Promise<Uint8Array>;
  blobDecrypt?(key: Uint8Array, nonce: Uint8Array, ciphertext: Uint8Array): Uint8Array | Promise<Uint8Array>;
}

export interface MediaMembers {
  uploadBlob(bytes: Uint8Array, mime: string, group?: MediaGroup | null): Promise<UploadedBlob>;
  uploadBlobChunked(bytes: Uint8Array, mime: string, options?: ChunkedOptions): Promise<UploadedBlob>;
  /** Told by the host when a call starts, changes or ends: uploads give way to it. */
  setCallShaping(shape: CallShape | null): void;
  /** The group for an upload by the host's own code, which sends it with `sendUploadedAttachment`. */
  mediaGroupFor(peerId: string): Promise<MediaGroup | null>;

  /** `onProgress` of the options hears how far it is. */
  sendAttachment(peerId: string, bytes: Uint8Array, options?: AttachmentOptions): Promise<AttachmentSent>;
  /**
   * For a file that was brought up before. Name in `sec` the section that was open then: the user may look at another one by now,
   * and everybody there would get it.
   */
  sendUploadedAttachment(
    peerId: string,
    blob: UploadedBlob,
    size: number,
    options?: AttachmentOptions,
  ): Promise<AttachmentSent>;
  sendRoomAttachment(roomId: string, bytes: Uint8Array, options?: AttachmentOptions): Promise<AttachmentSent>;
  forwardAttachment(
    peerId: string,
    att: AttachmentRecord,
    options?: ForwardOptions | null,
  ): Promise<AttachmentSent>;
  /** A copy for Favourites that no deletion of a chat can take away; null when none could be made. */
  copyMedia(att: AttachmentRecord | null): Promise<AttachmentRecord | { missing: true } | null>;
  /** Media that another message refers to no longer expire with the chat they came from. */
  mediaKeep(ids: readonly unknown[]): Promise<Fields>;

  /** Where a host's own code fetches the ciphertext, with the bearer token. */
  mediaRawUrl(att: AttachmentRecord): string;
  fetchAttachment(att: AttachmentRecord): Promise<Uint8Array>;
  /** Like `fetchAttachment`, with progress, and it can be cancelled. */
  fetchAttachmentProgress(att: AttachmentRecord, options?: TransferOptions): Promise<Uint8Array>;
  /** A part of a file, for players that start before the file is complete. */
  fetchRange(
    att: AttachmentRecord,
    start: number,
    end: number,
    options?: { readonly cat?: TrafficCat | null },
  ): Promise<Uint8Array>;
  /** Null: the homeserver cannot tell. */
  mediaExists(att: AttachmentRecord | null): Promise<boolean | null>;
  /** Whether the file is still to be had, without loading it. */
  attachmentAvailable(att: AttachmentRecord): Promise<Availability>;

  attMediaKind(att: Fields | null | undefined): MediaKind;
  mediaKindWordRu(kind: unknown): string;
  /** The kinds of media that a peer accepts from this user; null when that is not known. */
  mediaPolicy(peer: string | null, options?: { readonly fresh?: boolean }): Promise<MediaPolicy | null>;
  assertMediaAllowed(peer: string, att: Fields): Promise<void>;
  /** Whether this user refuses such an attachment from that sender. */
  mediaRefused(from: string, att: Fields): boolean;
}

/** For other areas of the client. */
export interface Media {
  /** Uploads in one request or in parts, whichever suits the size and a running call. */
  uploadFile(bytes: Uint8Array, options: AttachmentOptions, group: MediaGroup | null): Promise<UploadedBlob>;
  /** Null also when it failed: a preview never stops an attachment. */
  uploadPreview(
    options: PreviewOptions & Pick<RecordOptions, 'thumb'>,
    group: MediaGroup | null,
  ): Promise<Preview | null>;
  isCallRunning(): boolean;
  /** Waits as long as the call needs after so many bytes were sent in so many milliseconds. */
  pauseForCall(bytes: number, tookMs: number): Promise<void>;
}
