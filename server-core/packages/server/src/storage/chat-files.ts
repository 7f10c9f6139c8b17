/** Which files each chat has, and each of its messages: whoever deletes those names no file. */
import { chatOf, type Sending } from './tags.ts';

export class ChatFiles {
  /** By chat and message; files of older releases name no message. */
  readonly #chats = new Map<string, Map<string, Set<string>>>();

  add(id: string, sendings: readonly Sending[]): void {
    for (const sending of sendings) {
      const [chat, msg] = [chatOf(sending), sending.msg ?? ''];
      const messages = this.#chats.get(chat) ?? new Map<string, Set<string>>();
      const files = messages.get(msg) ?? new Set();
      this.#chats.set(chat, messages.set(msg, files.add(id)));
    }
  }

  delete(id: string, sendings: readonly Sending[]): void {
    for (const sending of sendings) {
      const [chat, msg] = [chatOf(sending), sending.msg ?? ''];
      const messages = this.#chats.get(chat);
      const files = messages?.get(msg);
      files?.delete(id);
      if (files?.size === 0) messages?.delete(msg);
      if (messages?.size === 0) this.#chats.delete(chat);
    }
  }

  ofMessage(chat: string, msgId: string): string[] {
    return [...(this.#chats.get(chat)?.get(msgId) ?? [])];
  }

  ofChat(chat: string): string[] {
    return [...(this.#chats.get(chat)?.values() ?? [])].flatMap((files) => [...files]);
  }
}
