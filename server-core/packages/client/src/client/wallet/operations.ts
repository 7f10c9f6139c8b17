/** Requests to the wallet service: orders that the account signs, and questions without a signature. */
import { AppError } from '@tarvesk/basics';
import { type Fields, nonEmpty, withQuery } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { readReply } from './transport.ts';
import type { SignedOptions } from './types.ts';

export const asSent = (value: unknown): string => String(value ?? '');

export const wholeAmount = (amount: unknown): number => Math.floor(Number(amount));

export function bankOperations(c: Client) {
  async function order(path: string, fields: Fields = {}, options?: SignedOptions): Promise<Fields> {
    await c.bank.ensureRegistered();
    return c.bank.signed(path, fields, options);
  }

  return {
    order,

    pay: (path: string, fields: Fields): Promise<Fields> => order(path, fields, { isPayment: true }),

    /** Asks a question without a signature. Throws also when the service refuses. */
    async read(path: string, query: Record<string, string | number> = {}): Promise<Fields> {
      const response = await c.bank.fetch(withQuery(path, query));
      const reply = await readReply(response);
      if (response.ok && reply) return reply;
      throw new AppError(nonEmpty(reply?.error) ?? `${path.replace('/api/', '')}: ${response.status}`, {
        code: 'payment-refused',
      });
    },
  };
}
