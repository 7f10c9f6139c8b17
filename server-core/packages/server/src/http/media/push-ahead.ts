/** Sending a file ahead to the recipient's homeserver, before the chat is opened there. */
import { nonEmpty } from '@tarvesk/wire';
import { get, post, type Routes, refuse } from '../route.ts';

export const pushAheadRoutes: Routes = ({ rules, federation }) => [
  post('media/federate', 'user', async ({ body }) => {
    const fields = await body();
    const [mediaId, target] = [nonEmpty(fields.mediaId), nonEmpty(fields.toDomain)];
    if (!mediaId || !target) return refuse(400, 'нужны mediaId и toDomain');
    if (rules.isOurDomain(target)) return { ok: true, local: true };
    federation.startPush(target, mediaId);
    return { ok: true, started: true };
  }),

  get(
    'media/push-status',
    'user',
    ({ query }) => federation.pushProgress(query.get('mediaId') ?? '') ?? { done: true, unknown: true },
  ),
];
