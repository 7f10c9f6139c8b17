/** The routes by which other homeservers bring messages, receipts, invitations, edits and room events. */
import { AppError } from '@tarvesk/basics';
import { fieldsOf, listOf } from '@tarvesk/wire';
import { createFromPeers } from '../../delivery/from-peers.ts';
import { eventsIn, MAX_JOINED } from '../../federation/index.ts';
import { fedPost, type Routes, shortFedPost, toReply } from '../route.ts';

export const deliverRoutes: Routes = (services) => {
  const fromPeers = createFromPeers(services);
  return [
    shortFedPost('send', async ({ body, fedOrigin }) =>
      toReply(await fromPeers.message(await body(), fedOrigin)),
    ),
    shortFedPost('send-many', async ({ body, fedOrigin }) => {
      const envelopes = listOf((await body()).envelopes).slice(0, MAX_JOINED);
      const answer = (envelope: unknown) =>
        fromPeers
          .message(fieldsOf(envelope), fedOrigin)
          .catch((error: unknown) =>
            error instanceof AppError
              ? { status: error.status ?? 500, data: { error: error.message } }
              : { status: 500, data: {} },
          );
      return { results: await Promise.all(envelopes.map(answer)) };
    }),
    shortFedPost('receipt', async ({ body, fedOrigin }) =>
      toReply(await fromPeers.receipt(await body(), fedOrigin)),
    ),
    fedPost('invite', async ({ body, fedOrigin }) => toReply(fromPeers.invitation(await body(), fedOrigin))),
    fedPost('edit', async ({ body, fedOrigin, fedSent }) =>
      toReply(await fromPeers.edit(await body(), fedOrigin, fedSent)),
    ),
    fedPost('channel-evt', async ({ body, fedOrigin, fedSent }) =>
      toReply(await fromPeers.roomEvent(await body(), fedOrigin, fedSent)),
    ),
    fedPost('room-news', async ({ body, fedOrigin, fedSent, turn }) => {
      const news = await body();
      const event = eventsIn(news);
      for (const [to, numbers] of Object.entries(fieldsOf(news.tell)))
        for (const number of listOf(numbers)) {
          await turn();
          await fromPeers.roomEvent({ to, ev: event(number) }, fedOrigin, fedSent);
        }
      return { ok: true };
    }),
  ];
};
