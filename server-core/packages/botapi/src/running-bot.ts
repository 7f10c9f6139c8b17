/** One bot at work: its client, connected, with its state on disk before anything counts as done. */
import { errorMessage } from '@tarvesk/basics';
import type { ClientEvent, TarveskClient } from '@tarvesk/client';
import { newMessageId } from './messages.ts';
import { createRoomReader } from './room-reader.ts';
import { createStateWriter } from './state-writer.ts';
import type { Bot, BotStore, SentText } from './store.ts';

/** Without a list of what is missing, a peer gets what was written to him lately. */
const RESENT_AT_ONCE = 100;

export interface RunningBot {
  readonly client: TarveskClient;
  /** Resolves once the message is on its way and the keys that it used are on disk. */
  send(chatId: string, text: string): Promise<SentText>;
  stateSoon(): void;
  disconnect(): void;
}

interface BotNeeds {
  readonly bot: Bot;
  readonly client: TarveskClient;
  readonly store: BotStore;
  /** Hears of everything that others wrote, live or read later from a room's journal. */
  readonly onEvent: (event: ClientEvent) => void;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

export const isRoom = (chatId: string): boolean => chatId.startsWith('!');

export async function runBot({ bot, client, store, onEvent, now, log }: BotNeeds): Promise<RunningBot> {
  const warn = (line: string) => log(`бот @${bot.login}: ${line}`);
  const writer = createStateWriter({
    write: () => store.saveState(bot.id, JSON.stringify(client.serializeState())),
    log: (line) => warn(`состояние не сохранено: ${line}`),
  });
  const rooms = createRoomReader({ botId: bot.id, client, store, onEvent, log: warn });

  /** Only to whom it was written, or to a member of the room that it was written to. */
  async function resend(peer: string, { msgId, chatId, text, at }: SentText): Promise<void> {
    if (chatId === peer) {
      await client.resendText(peer, msgId, text, undefined, { sts: at, redeliver: true });
    } else if (isRoom(chatId)) {
      const room = await client.getRoom(chatId);
      const members = [room.owner, ...(room.admins ?? []), ...(room.members ?? [])];
      if (members.includes(peer)) await client.resendRoomText(chatId, peer, msgId, text, { sts: at });
    }
  }

  async function resendAll(peer: string, msgIds: readonly string[] | undefined): Promise<void> {
    const wanted = msgIds
      ? msgIds.map((msgId) => store.sent(bot.id, msgId))
      : store.lastSentTo(bot.id, peer, RESENT_AT_ONCE);
    for (const text of wanted) if (text) await resend(peer, text);
  }

  function hear(event: ClientEvent): void {
    if (event.from && (event.kind === 'hs' || event.kind === 'rekey') && event.want.length > 0)
      answer(event.from, event.want);
    else if (event.kind === 'resend') answer(event.peer, event.msgIds);
    else if ((event.kind === 'conn' && event.online) || event.kind === 'gk-key') rooms.catchUp();
    else onEvent(event);
    // Not before the update is stored: what a number covers is not read again.
    rooms.noted(event);
    writer.soon();
  }

  const answer = (peer: string, msgIds?: readonly string[]): void =>
    void resendAll(peer, msgIds).catch((error) => warn(`повтор для ${peer}: ${errorMessage(error)}`));

  client.persistHook = writer.written;
  client.onAuthLost = () => warn('вход закончился: аккаунт закрыт или устройство отозвано');
  await client.connectRealtime(hear);
  // Also repairs a bot whose keys were never published.
  client.publishDevice().then(writer.soon, () => {});

  return {
    client,
    stateSoon: writer.soon,
    async send(chatId, text) {
      const at = now();
      const result = isRoom(chatId) ? await client.sendToRoom(chatId, text) : await client.send(chatId, text);
      if (!result.delivered && !result.queued && !('gk' in result) && !isRoom(chatId))
        throw new Error(String(('reason' in result && result.reason) || 'сообщение не отправлено'));
      const sent = { msgId: result.msgId || newMessageId(), chatId, text, at };
      store.keepSent(bot.id, sent);
      await writer.written();
      return sent;
    },
    disconnect() {
      client.disconnectRealtime();
      rooms.stop();
      writer.end();
    },
  };
}
