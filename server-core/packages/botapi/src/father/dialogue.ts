/** The father bot's conversations: reads what users write to it, makes and manages their bots, and gives the answer. */
import { BoundedMap, errorMessage } from '@tarvesk/basics';
import type { Bots } from '../bots.ts';
import type { Bot, BotStore } from '../store.ts';
import * as say from './texts.ts';

/** The most conversations that are remembered. Anybody can begin one, and the oldest is forgotten for it. */
const CONVERSATIONS = 1000;

type Step = { readonly step: 'name' } | { readonly step: 'login'; readonly name: string };

interface DialogueNeeds {
  readonly bots: Pick<Bots, 'create' | 'renewToken' | 'remove' | 'isOver'>;
  readonly store: Pick<BotStore, 'bots'>;
  readonly port: number;
  readonly docsUrl?: string | undefined;
}

export function createDialogue({ bots, store, port, docsUrl }: DialogueNeeds) {
  const steps = new BoundedMap<string, Step>({ max: CONVERSATIONS });
  const botsOf = (sender: string): Bot[] => store.bots('bot').filter(({ creator }) => creator === sender);
  const withoutAt = (text: string): string => text.trim().replace(/^@/, '');

  /** The commands that name one of the sender's bots. */
  const ON_BOT: Record<string, (bot: Bot) => string> = {
    '/revoke ': (bot) => say.newToken(bot.login, bots.renewToken(bot)),
    '/deletebot ': (bot) => {
      bots.remove(bot);
      return say.deleted(bot.login);
    },
  };

  async function next(sender: string, text: string, state: Step): Promise<string> {
    if (state.step === 'name') {
      if (!text || text.startsWith('/')) {
        steps.delete(sender);
        return say.CANCELLED;
      }
      steps.set(sender, { step: 'login', name: text });
      return say.WHICH_LOGIN;
    }
    steps.delete(sender);
    const bot = await bots.create({ login: withoutAt(text), name: state.name, creator: sender });
    return say.created(bot, port);
  }

  async function answer(sender: string, text: string): Promise<string> {
    if (['/start', '/help', 'help'].includes(text)) {
      steps.delete(sender);
      return say.help(port, docsUrl);
    }
    if (text === '/newbot') {
      steps.set(sender, { step: 'name' });
      return say.HOW_TO_CALL;
    }
    if (text === '/mybots') {
      const own = botsOf(sender);
      return own.length > 0 ? say.listOfBots(own, bots.isOver) : say.NO_BOTS;
    }
    for (const [command, act] of Object.entries(ON_BOT)) {
      if (!text.startsWith(command)) continue;
      const name = withoutAt(text.slice(command.length));
      const bot = botsOf(sender).find((item) => item.login === name);
      return bot ? act(bot) : say.NOT_YOURS;
    }
    const state = steps.get(sender);
    return state ? next(sender, text, state) : say.help(port, docsUrl);
  }

  return (sender: string, text: string): Promise<string> =>
    answer(sender, text.trim()).catch((error) => say.failed(errorMessage(error)));
}
