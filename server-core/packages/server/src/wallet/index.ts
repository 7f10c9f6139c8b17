/** The demonstration wallet of this homeserver's users: tovels that they send, buy and get from administrators. */
import { AppError } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { Services } from '../services.ts';

/** The most characters of a transfer's note. Each wallet keeps up to 200 entries with their notes. */
const MAX_NOTE = 1000;

function amountOf(value: unknown): number {
  const amount = Math.floor(Number(asText(value)));
  if (amount > 0 && Number.isSafeInteger(amount)) return amount;
  throw new AppError('Некорректная сумма', { status: 400 });
}

const noSuchRecipient = () => new AppError('Получатель не найден', { status: 404 });

export const createWallet = ({ store, rules, live }: Pick<Services, 'store' | 'rules' | 'live'>) => ({
  view: (userId: string) => store.wallet(userId),

  /** Sends tovels to another user of this homeserver. No other homeserver would credit them. */
  send(from: string, { to: recipient, amount: wanted, note: written }: Fields): number {
    const amount = amountOf(wanted);
    const to = asText(recipient);
    if (!rules.isLocal(to) || !store.hasAccount(to)) throw noSuchRecipient();
    const note = asText(written).slice(0, MAX_NOTE);
    const balance = store.transfer(from, to, amount, { note });
    live.notifyEvent(to, { type: 'tovels', from, amount, note });
    return balance;
  },

  /** Fills a wallet. This is a demonstration: nothing is paid. */
  buy: (userId: string, amount: unknown): number =>
    store.credit(userId, amountOf(amount), { kind: 'purchase' }),

  /** Gives tovels to a user, who may also sign up later. */
  grant(admin: string, { to: recipient, amount }: Fields): { to: string; balance: number } {
    const tovels = amountOf(amount);
    const to = asText(recipient);
    if (!to) throw noSuchRecipient();
    return { to, balance: store.credit(to, tovels, { kind: 'grant', from: admin }) };
  },
});
