/** What users do with their messages: the rules and limits of each deed, whoever asks for it, over HTTP or within. */
import { createArchive } from './archive.ts';
import { createDeleteMessage } from './delete-message.ts';
import { createEdit } from './edit.ts';
import { createEraseChat } from './erase-chat.ts';
import { createOwnDevices } from './own-devices.ts';
import { createSchedule } from './schedule.ts';
import { createSend } from './send.ts';

type MessagesNeeds = Parameters<typeof createSend>[0] &
  Parameters<typeof createDeleteMessage>[0] &
  Parameters<typeof createEdit>[0] &
  Parameters<typeof createEraseChat>[0] &
  Parameters<typeof createOwnDevices>[0] &
  Parameters<typeof createSchedule>[0] &
  Parameters<typeof createArchive>[0];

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
