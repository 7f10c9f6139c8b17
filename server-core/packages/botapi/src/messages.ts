/** An event as bot programs see it: the message, who wrote it and where. */
import type { ClientEvent } from '@tarvesk/client';
import { randomHex } from '@tarvesk/crypto/bytes';
import { localOf } from '@tarvesk/wire';

interface BotFile {
  readonly file_name: string;
  readonly mime_type: string;
  readonly file_size: number;
}

export interface BotMessage {
  readonly message_id: string;
  readonly from: { readonly id: string; readonly username: string; readonly is_bot: false };
  /** In a section, `id` ends with the section's id, so that a bot's answer goes there, and not to all members of the room. */
  readonly chat: { readonly id: string; readonly type: 'group' | 'private' };
  /** Seconds. */
  readonly date: number;
  readonly text?: string;
  readonly document?: BotFile;
  /** The message has no valid signature, so nothing proves who has written it. */
  readonly unsigned?: true;
}

export interface BotUpdate {
  readonly update_id: number;
  readonly message: BotMessage;
}

export const newMessageId = (): string => randomHex(8);

type Content = Pick<BotMessage, 'text' | 'document' | 'unsigned'> & { readonly id?: string | null };

function contentOf(event: ClientEvent): Content | null {
  switch (event.kind) {
    case 'text':
      // A time-locked text comes without its words, which follow when its time has come.
      if (event.tl && !event.text) return null;
      return { text: event.text, ...(event.unsigned && { unsigned: true }) };
    case 'tl-open':
      return { text: event.text, id: event.ref };
    case 'attachment': {
      const { filename, mime, size } = event.attachment;
      return {
        document: {
          file_name: String(filename || 'file'),
          mime_type: String(mime || ''),
          file_size: Number(size) || 0,
        },
      };
    }
    default:
      return null;
  }
}

/** Makes the message for the bot's program. Null for events that are no message of another user. */
export function botMessage(event: ClientEvent, botId: string, now: number): BotMessage | null {
  const { from, roomId, msgId, sec } = event;
  if (event.error || !from || from === botId || event._self) return null;
  const found = contentOf(event);
  if (!found) return null;
  const { id, ...content } = found;
  return {
    message_id: id || msgId || newMessageId(),
    from: { id: from, username: localOf(from), is_bot: false },
    chat: roomId ? { id: roomId + (sec ? `/${sec}` : ''), type: 'group' } : { id: from, type: 'private' },
    date: Math.floor(now / 1000),
    ...content,
  };
}
