/** Where an author replaces a sent message. */
import { asText } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import { post, type Route } from '../route.ts';

export const editRoutes = ({ messages }: Pick<Services, 'messages'>): Route[] => [
  post('edit', 'user', async ({ userId, body }) => {
    const fields = await body();
    const msgId = asText(fields.msgId);
    await messages.edit(userId, msgId, fields.envelopes);
    return { ok: true, msgId };
  }),
];
