/** Ends other logins without ending this one. */
import { CLIENT, type Fields, textOr } from '@tarvesk/wire';
import { statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';

/**
 * The link of a token that ends would say that somebody has signed the device out. One after the other: two that run at once,
 * as after a second click, would end each other's token.
 */
export const withoutLink = <Result>(c: Client, work: () => Promise<Result>): Promise<Result> =>
  c.account.inTurn(async () => {
    const { connection, onEvent } = c.link;
    if (!onEvent || connection.isOver) return work();
    connection.end();
    try {
      return await work();
    } finally {
      // The host may have connected again, or signed out.
      if (c.link.connection === connection && !c.link.visit.isOver)
        void c.connectRealtime(onEvent).catch(() => {});
    }
  });

/** Whoever has copied this device's state is signed in by its token: `endOthers` ends that as well. `proof`: of the password. */
export const asOnlyLogin = <Result>(
  c: Client,
  proof: object,
  endOthers: () => Promise<Result>,
): Promise<Result> =>
  withoutLink(c, async () => {
    const reply = await c._post(`${CLIENT}devices/new-token`, proof).catch((error: unknown): Fields => {
      // Older homeservers have no second token for a login.
      if (statusOf(error) === 404) return {};
      throw error;
    });
    const token = textOr(reply.token, '');
    if (token) {
      c.token = token;
      await c.delivery.commits.saved();
    }
    return endOthers();
  });
