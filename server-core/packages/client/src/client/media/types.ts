/** Attachments, for hosts and for other areas of the client. */
import type { Fields } from '@tarvesk/wire';
import type { TrafficCat } from '../../traffic/meter.ts';
import type { SendResult } from '../messages/types.ts';
import type { AttachmentRecord, FileFacts } from '../types/inner.ts';
import type { MediaKind } from './kind.ts';

/** An uploaded file: its id on the homeserver, and the key that opens it. */
export interface UploadedBlob {
  readonly mediaId: string;
  readonly key: string;
  readonly nonce: string;
  /** 2: the file is sealed in segments. Absent: it is sealed as a whole. */
  readonly enc?: 2;
}

/**
 * The chat in which a file is sent. The homeserver copies the file ahead to the readers' homeservers, and deletes it
 * with its message and its chat. A file without a group stays.
 */
export type MediaGroup = (
  | {
      readonly roomId: string;
      readonly dd: number;
      /** The domains of the members' homeservers. */
      readonly homes?: readonly string[];
    }
  | { readonly peer: string }
) & {
  /** The id of the message that will name the file. */
  readonly msgId?: string | undefined;
};

export interface TransferOptions {
  /** Called with whole percents. 100 comes only when everything is done. */
  readonly onProgress?: ((percent: number) => void) | null;
  readonly isCancelled?: (() => boolean) | null;
}

export interface ChunkedOptions extends TransferOptions {
  readonly group?: MediaGroup | null;
  /** How the file is sealed. 2: in segments. Absent: as its size suggests. Any other value: as a whole. */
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
  /** A message id that the host chooses, to recognise the echo of its own message. */
  readonly msgId?: string;
  /** `reply` and `sec` count in rooms only. */
  readonly reply?: unknown;
  readonly sec?: string | null;
}

export interface ForwardOptions {
  /** The host's message id, the same for each try: recipients show the message once. */
  readonly msgId?: string;
  readonly fwd?: unknown;
  readonly sec?: string | null;
}

/**
 * The result of sending a file to a user or a room. If it was neither delivered nor queued, the host keeps the message. `sts`
 * is the end of the upload, which gives the message its place in the chat.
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
  /** Whether the homeserver, or the drive, has the file. Null when that can't be told now. */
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
  /** The host calls this when a call starts, changes or ends. Uploads give way to the call. */
  setCallShaping(shape: CallShape | null): void;
  /** The group for a file that the host uploads with code of its own, and then sends with `sendUploadedAttachment`. */
  mediaGroupFor(peerId: string): Promise<MediaGroup | null>;

  /** Uploads a file and sends it. `onProgress` hears how much has gone up. */
  sendAttachment(peerId: string, bytes: Uint8Array, options?: AttachmentOptions): Promise<AttachmentSent>;
  /**
   * Sends a file that is on the homeserver already. Name in `sec` the section in which the user chose the file: by now he may
   * look at another one, and everybody there would get it.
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
  /** Copies a file for Favourites, so that no deletion of a chat takes it away. Null when no copy could be made. */
  copyMedia(att: AttachmentRecord | null): Promise<AttachmentRecord | { missing: true } | null>;
  /** Keeps files from being deleted with the chat that they came from, since a message in another chat names them too. */
  mediaKeep(ids: readonly unknown[]): Promise<Fields>;

  /** The address where a host's own code fetches the ciphertext. The request needs the bearer token. */
  mediaRawUrl(att: AttachmentRecord): string;
  fetchAttachment(att: AttachmentRecord): Promise<Uint8Array>;
  /** Like `fetchAttachment`, but reports its progress and can be cancelled. */
  fetchAttachmentProgress(att: AttachmentRecord, options?: TransferOptions): Promise<Uint8Array>;
  /** Fetches a part of a file, for players that start before the file is complete. */
  fetchRange(
    att: AttachmentRecord,
    start: number,
    end: number,
    options?: { readonly cat?: TrafficCat | null },
  ): Promise<Uint8Array>;
  /** Whether the homeserver has the file. Null when it can't tell. */
  mediaExists(att: AttachmentRecord | null): Promise<boolean | null>;
  /** Whether a file can still be fetched. Loads nothing. */
  attachmentAvailable(att: AttachmentRecord): Promise<Availability>;

  attMediaKind(att: Fields | null | undefined): MediaKind;
  mediaKindWordRu(kind: unknown): string;
  /** The kinds of media that a peer accepts from this user; null when that is not known. */
  mediaPolicy(peer: string | null, options?: { readonly fresh?: boolean }): Promise<MediaPolicy | null>;
  assertMediaAllowed(peer: string, att: Fields): Promise<void>;
  /** Whether this user refuses such an attachment from that sender. */
  mediaRefused(from: string, att: Fields): boolean;
}

/** What other areas of the client use of attachments. */
export interface Media {
  /** Uploads a file in one request or in parts, whichever suits its size. */
  uploadFile(bytes: Uint8Array, options: AttachmentOptions, group: MediaGroup | null): Promise<UploadedBlob>;
  /** Uploads the preview of an attachment. Null when there is none or it fails: a preview never stops an attachment. */
  uploadPreview(
    options: PreviewOptions & Pick<RecordOptions, 'thumb'>,
    group: MediaGroup | null,
  ): Promise<Preview | null>;
  isCallRunning(): boolean;
  /** Makes an upload wait after a piece, so that a running call keeps its share of the line. */
  pauseForCall(bytes: number, tookMs: number): Promise<void>;
}
