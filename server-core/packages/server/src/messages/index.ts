/**
 * What users do with messages, with the rules and limits for it. They hold for HTTP requests and for the homeserver's
 * own bots.
 */
import { createArchive } from './archive.ts';
import { createDeleteMessage } from './delete-message.ts';
import { createEdit } from './edit.ts';
import { createEraseChat } from './erase-chat.ts';
import type { MessagesNeeds } from './needs.ts';
import { createOwnDevices } from './own-devices.ts';
import { createSchedule } from './schedule.ts';
import { createSend } from './send.ts';

export function createMessages(needs: MessagesNeeds) {
  const { deleteMessage } = createDeleteMessage(needs);
  const { eraseChat, ...chats } = createEraseChat(needs);
  const { makingRoom } = needs.store;
  return {
    ...createSend(needs),
    deleteMessage: (...deed: Parameters<typeof deleteMessage>) => makingRoom(() => deleteMessage(...deed)),
    ...createEdit(needs),
    ...chats,
    eraseChat: (...deed: Parameters<typeof eraseChat>) => makingRoom(() => eraseChat(...deed)),
    ...createOwnDevices(needs),
    ...createSchedule(needs),
    archive: createArchive(needs),
  };
}

export type Messages = ReturnType<typeof createMessages>;
