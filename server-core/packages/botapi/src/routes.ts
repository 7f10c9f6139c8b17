/** The HTTP routes of the bot API: the methods of bot programs, and those of the administrator. */
import { AppError, errorMessage } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import { Reply, type Route, type ServiceRequest } from '@tarvesk/service';
import { turnOf } from '@tarvesk/service/shared-loop';
import { asText, type Fields } from '@tarvesk/wire';
import { ADMINISTRATOR, type Bots } from './bots.ts';
import type { BotMessage } from './messages.ts';
import type { Polls } from './polls.ts';
import { isRoom } from './running-bot.ts';
import type { Bot, BotStore } from './store.ts';

const BODY_LIMIT = 1_000_000;
const UPDATES = 100;
const LONGEST_WAIT_S = 30;

export const failure = (status: number, description: string): Reply =>
  new Reply(status, { ok: false, error_code: status, description });
const WRONG_TOKEN = failure(401, 'неверный токен бота');
const OVER = failure(401, 'вход бота закончился: его аккаунт удалён или серверу неизвестен');
const success = (result: unknown): Reply => new Reply(200, { ok: true, result });

/** Reads the parameters in a request's body. An empty body, or one that is no JSON, has none. */
async function fieldsOf(request: ServiceRequest): Promise<Fields> {
  try {
    return await request.body(BODY_LIMIT);
  } catch (error) {
    if (error instanceof AppError && error.status === 400) return {};
    throw error;
  }
}

interface RouteNeeds {
  readonly store: BotStore;
  readonly bots: Bots;
  readonly polls: Polls;
  readonly adminToken: string;
  readonly now: () => number;
}

export function botRoutes({ store, bots, polls, adminToken, now }: RouteNeeds): Route<ServiceRequest>[] {
  async function createBot(fields: Fields): Promise<Reply> {
    try {
      const { id, login, userId, token } = await bots.create({
        login: asText(fields.login),
        name: asText(fields.name),
        password: asText(fields.password),
        inviteCode: asText(fields.inviteCode),
        creator: ADMINISTRATOR,
      });
      return success({ id, username: login, user_id: userId, token });
    } catch (error) {
      const status = error instanceof AppError ? error.status : undefined;
      const isOurs = status === 400 || status === 409;
      return failure(isOurs ? status : 500, `регистрация бота: ${errorMessage(error)}`);
    }
  }

  const ADMIN: Record<string, (fields: Fields) => Reply | Promise<Reply>> = {
    'POST /admin/createBot': createBot,
    'GET /admin/bots': () => success(store.bots('bot').map(({ token: _, kind: __, ...bot }) => bot)),
    'POST /admin/deleteBot': ({ id }) => {
      const bot = store.bot(Number(id) || 0);
      if (bot?.kind !== 'bot') return failure(404, 'нет такого бота');
      bots.remove(bot);
      return success(true);
    },
  };

  async function admin(request: ServiceRequest): Promise<Reply> {
    const { headers, method } = request.req;
    if (!textEqual(String(headers['x-admin-token'] ?? ''), adminToken))
      return failure(401, 'нужен X-Admin-Token');
    const operation = ADMIN[`${method} ${request.path}`];
    return operation ? operation(await fieldsOf(request)) : failure(404, 'неизвестный админ-метод');
  }

  async function sendMessage(
    { id, userId, login, creator }: Bot,
    fields: Fields,
    { res }: ServiceRequest,
  ): Promise<Reply> {
    const chatId = String(fields.chat_id ?? '').trim();
    const text = String(fields.text ?? '');
    if (!chatId || !text) return failure(400, 'нужны chat_id и text');
    // Bots take turns by their creators and not by address: behind a proxy all programs have the same one.
    await turnOf([creator ?? '', `${id}`]);
    // A program that has closed the connection will ask again, and the text would go out twice.
    if (res.closed) return failure(400, 'запрос оборван');
    const bot = bots.running.get(id);
    if (!bot) return failure(503, 'клиент бота не в сети (перезапустите botapi)');
    try {
      const { msgId } = await bot.send(chatId, text);
      return success({
        message_id: msgId,
        date: Math.floor(now() / 1000),
        text,
        chat: { id: chatId, type: isRoom(chatId) ? 'group' : 'private' } satisfies BotMessage['chat'],
        from: { id: userId, is_bot: true, username: login },
      });
    } catch (error) {
      return failure(500, `отправка: ${errorMessage(error)}`);
    }
  }

  async function getUpdates({ id, token }: Bot, fields: Fields, request: ServiceRequest): Promise<Reply> {
    const offset = Math.floor(Number(fields.offset)) || 0;
    // The text "0" in a query gives one update, and the number 0 in a body gives 100.
    const limit = Math.min(UPDATES, Math.max(1, Math.floor(Number(fields.limit || UPDATES)) || 1));
    const seconds = Math.min(LONGEST_WAIT_S, Math.max(0, Number(fields.timeout) || 0));
    if (offset > 0) store.confirmUpdates(id, offset);
    const held = store.updates(id, offset, limit);
    if (held.length > 0 || seconds === 0) return success(held);
    const gone = new AbortController();
    request.res.once('close', () => gone.abort());
    await polls.wait(id, seconds * 1000, gone.signal);
    const now = store.bot(id);
    if (now?.token !== token) return WRONG_TOKEN;
    if (bots.isOver(now)) return OVER;
    return success(gone.signal.aborted ? [] : store.updates(id, offset, limit));
  }

  const METHODS: Record<
    string,
    (bot: Bot, fields: Fields, request: ServiceRequest) => Reply | Promise<Reply>
  > = {
    getMe: ({ id, login, userId, name }) =>
      success({ id, is_bot: true, username: login, user_id: userId, first_name: name }),
    sendMessage,
    getUpdates,
  };

  /**
   * Finds a bot by the number in its token, and compares the rest afterwards: a search for the whole token could tell
   * how much of a guess was right.
   */
  function botOf(token: string): Bot | null {
    const bot = store.bot(Number(/^\d{1,15}(?=:)/.exec(token)?.[0] ?? 0));
    return bot?.kind === 'bot' && textEqual(token, bot.token) ? bot : null;
  }

  async function callBot(request: ServiceRequest): Promise<Reply> {
    const [, token = '', name = ''] = /^\/bot([^/]+)\/([A-Za-z]+)$/.exec(request.path) ?? [];
    if (!name) return failure(404, 'ожидается /bot<token>/метод');
    // Some HTTP libraries escape the token's colon.
    const bot = botOf(token.replace(/%3a/i, ':'));
    if (!bot) return WRONG_TOKEN;
    if (bots.isOver(bot)) return OVER;
    const method = Object.hasOwn(METHODS, name) ? METHODS[name] : undefined;
    if (!method)
      return failure(404, `метод ${name} не поддерживается (есть: ${Object.keys(METHODS).join(', ')})`);
    const sent = request.req.method === 'POST' ? await fieldsOf(request) : {};
    return method(bot, { ...Object.fromEntries(request.query), ...sent }, request);
  }

  return [
    { method: '*', path: '/admin/*', access: 'open', anyPage: true, handle: admin },
    { method: '*', path: '/*', access: 'open', anyPage: true, handle: callBot },
  ];
}
