/** All bots of the service: making their accounts, starting and ending them, and what waits for their programs. */
import { AppError, errorMessage } from '@tarvesk/basics';
import { type ClientEvent, TarveskClient } from '@tarvesk/client';
import { randomHex } from '@tarvesk/crypto/bytes';
import { botMessage } from './messages.ts';
import type { Polls } from './polls.ts';
import { type RunningBot, runBot } from './running-bot.ts';
import type { Bot, BotStore, NewBot } from './store.ts';

const LOGIN = /^[a-z0-9_]{3,32}$/;

export interface BotsNeeds {
  readonly store: BotStore;
  readonly polls: Polls;
  readonly domain: string;
  /** Found from the domain when absent. */
  readonly baseUrl: string | null;
  readonly inviteCode: string | null;
  readonly now: () => number;
  readonly log: (line: string) => void;
}

export interface Wish {
  readonly login: string;
  readonly name?: string | undefined;
  readonly password?: string | undefined;
  readonly inviteCode?: string | undefined;
  readonly creator: string;
}

export interface Bots {
  readonly running: ReadonlyMap<number, RunningBot>;
  /** Registers the account and starts the bot. Errors carry the status for an HTTP answer. */
  create(wish: Wish): Promise<Bot>;
  /** The account stays registered on the homeserver. */
  remove(bot: Bot): void;
  /** Starts every stored bot. `father` hears what is written to the father bot, which is made when there is none. */
  startAll(father: Omit<NewBot, 'kind' | 'userId' | 'creator'>, hear: FatherEar): Promise<void>;
  end(): void;
}

export type FatherEar = (event: ClientEvent, father: RunningBot) => void;

export function createBots(needs: BotsNeeds): Bots {
  const { store, polls, domain, inviteCode, now, log } = needs;
  const running = new Map<number, RunningBot>();
  let hearFather: FatherEar = () => {};
  const userIdOf = (login: string) => `${login}:${domain}`;
  const address = async () => needs.baseUrl ?? (await TarveskClient.resolveBaseUrl(domain));

  async function start(bot: Bot, client: TarveskClient): Promise<void> {
    const onEvent = (event: ClientEvent) => {
      const self = running.get(bot.id);
      if (bot.kind === 'father') {
        if (self) hearFather(event, self);
        return;
      }
      const message = botMessage(event, bot.userId, now());
      if (message && store.addUpdate(bot.id, message)) polls.wake(bot.id);
    };
    running.set(bot.id, await runBot({ bot, client, store, onEvent, now, log }));
  }

  /** Goes on where a crash has ended an earlier try: the account may be there, with a password that only we know. */
  async function openAccount(login: string, creator: string | null, wish: Partial<Wish>) {
    const userId = userIdOf(login);
    const begun = store.making(userId);
    const own = begun?.creator === creator ? begun : null;
    const client = own
      ? TarveskClient.fromState(own.state)
      : new TarveskClient({
          name: login,
          userId,
          baseUrl: await address(),
          deviceId: `bot-${randomHex(4)}`,
        });
    const password = own?.password ?? (wish.password || randomHex(16));
    if (!own) {
      await client.init();
      store.saveMaking(userId, { creator, password, state: client.serializeState() });
    }
    const options = { neverSendPassword: true };
    try {
      const code = wish.inviteCode || inviteCode;
      await client.register(password, { ...options, ...(code && { inviteCode: code }) });
    } catch (refusal) {
      const { status } = refusal as { status?: number };
      try {
        if (!own) throw refusal;
        await client.login(password, options);
      } catch {
        // An answer is final: the name is somebody else's. After silence the account may be ours.
        if (status) store.dropMaking(userId);
        throw refusal;
      }
    }
    await client.publishDevice().catch(() => {});
    return client;
  }

  async function make(login: string, name: string, kind: Bot['kind'], wish: Partial<Wish>): Promise<Bot> {
    const creator = wish.creator ?? null;
    const client = await openAccount(login, creator, wish);
    const state = JSON.stringify(client.serializeState());
    const bot = store.addBot({ login, userId: userIdOf(login), name, kind, creator }, state, now());
    await start(bot, client);
    return bot;
  }

  async function restart(bot: Bot): Promise<void> {
    const state = store.state(bot.id);
    if (!state) return;
    const title = bot.kind === 'father' ? '🪙 TarveskFather' : `бот @${bot.login}`;
    try {
      const client = TarveskClient.fromState(JSON.parse(state));
      client.deviceId ||= `bot-${randomHex(4)}`;
      // The homeserver may have moved since the bot was made.
      if (needs.baseUrl) Object.assign(client, { baseUrl: needs.baseUrl, homeBase: needs.baseUrl });
      await start(bot, client);
      log(`✅ ${title} (${bot.userId}) в сети`);
    } catch (error) {
      log(`⚠ бот @${bot.login} не поднялся: ${errorMessage(error)}`);
    }
  }

  function disconnect(id: number): void {
    const bot = running.get(id);
    running.delete(id);
    try {
      bot?.disconnect();
    } catch (error) {
      log(`⚠ бот ${id}: ${errorMessage(error)}`);
    }
  }

  return {
    running,

    create(wish) {
      const login = wish.login.trim().toLowerCase();
      if (!LOGIN.test(login)) throw new AppError('login: 3–32 символа [a-z0-9_]', { status: 400 });
      if (store.botOf(userIdOf(login))) throw new AppError('такой бот уже есть', { status: 409 });
      return make(login, (wish.name || login).trim(), 'bot', wish);
    },

    remove({ id }) {
      disconnect(id);
      store.deleteBot(id);
      polls.wake(id);
    },

    async startAll({ login, name }, hear) {
      hearFather = hear;
      const fathers = store.bots('father');
      for (const bot of [...fathers, ...store.bots('bot')]) await restart(bot);
      if (fathers.length > 0) return;
      try {
        const father = await make(login, name, 'father', {});
        log(`✅ 🪙 ${name} создан: ${father.userId} — пишите ему /newbot`);
      } catch (error) {
        log(`⚠ ${name} не создался: ${errorMessage(error)}`);
      }
    },

    end() {
      for (const id of [...running.keys()]) disconnect(id);
    },
  };
}
