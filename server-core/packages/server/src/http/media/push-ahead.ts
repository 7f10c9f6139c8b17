/** Routes by which a client has a file sent ahead to the recipient's homeserver, and sees how far it is. */
import { nonEmpty } from '@tarvesk/wire';
import { deed, get, type Routes, refuse } from '../route.ts';

export const pushAheadRoutes: Routes = ({ rules, federation }) => [
  deed('media/federate', 'user', async ({ body }) => {
    const fields = await body();
    const [mediaId, target] = [nonEmpty(fields.mediaId), nonEmpty(fields.toDomain)];
    if (!mediaId || !target) return refuse(400, 'нужны mediaId и toDomain');
    if (rules.isOurDomain(target)) return { local: true };
    federation.startPush(target, mediaId);
    return { started: true };
  }),

  get(
    'media/push-status',
    'user',
    ({ query }) => federation.pushProgress(query.get('mediaId') ?? '') ?? { done: true, unknown: true },
  ),
];
