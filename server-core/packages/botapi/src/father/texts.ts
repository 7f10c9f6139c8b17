/** The texts of the father bot. */
import type { Bot } from '../store.ts';

export const HOW_TO_CALL = 'Как назовём бота? Пришлите имя (например: Погодный бот).';
export const WHICH_LOGIN =
  'Теперь логин бота: 3–32 символа, латиница/цифры/подчёркивание (например: weather_bot).';
export const CANCELLED = 'Отменено.';
export const NO_BOTS = 'У вас пока нет ботов. Создайте: /newbot';
export const NOT_YOURS = 'Не нашёл такого вашего бота. /mybots — список.';

export const deleted = (login: string): string => `Бот @${login} удалён.`;
export const failed = (reason: string): string => `Ошибка: ${reason}`;

export const listOfBots = (bots: readonly Bot[], isOver: (bot: Bot) => boolean): string =>
  [
    'Ваши боты:',
    ...bots.map(
      (bot) => `• @${bot.login} — ${bot.name}${isOver(bot) ? ' (аккаунт закрыт, бот не работает)' : ''}`,
    ),
  ].join('\n');

export const newToken = (login: string, token: string): string =>
  `Новый токен @${login} (старый больше не работает):\n\n${token}`;

export const created = (bot: { login: string; token: string; userId: string }, port: number): string =>
  `Готово! Бот @${bot.login} создан.

Токен (сохраните, показывается один раз):
${bot.token}

ID бота: ${bot.userId}
Проверка: curl http://<этот сервер>:${port}/bot${bot.token}/getMe

Чтобы бот писал в группу/канал — добавьте его туда участником (по ID выше), затем sendMessage с chat_id = id комнаты (!…).`;

export const help = (port: number, docsUrl = ''): string =>
  `Я создаю ботов Тарвеска.

/newbot — создать бота
/mybots — мои боты
/revoke <login> — новый токен (старый отзовётся)
/deletebot <login> — удалить бота

API: http://<этот сервер>:${port}/bot<token>/… (getMe, sendMessage, getUpdates).${docsUrl && ` Документация: ${docsUrl}`}`;
