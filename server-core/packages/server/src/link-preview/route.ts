/** Gives the sender's client the preview card of a link. */
import { MAX_ADDRESS } from '@tarvesk/wire';
import { get, type Route, refuse } from '../http/route.ts';
import type { Services } from '../services.ts';
import type { LinkPreviews } from './previews.ts';

export const linkPreviewRoutes = (
  { cfg }: Pick<Services, 'cfg'>,
  { buildPreview, rateOk }: LinkPreviews,
): Route[] => [
  get('link-preview', 'user', async ({ userId, query }) => {
    if (cfg.linkPreview === false) return { preview: null, off: true };
    const link = query.get('url') ?? '';
    if (!/^https?:\/\//i.test(link) || link.length > MAX_ADDRESS) return refuse(400, 'нужен url http(s)');
    if (!rateOk(userId)) return refuse(429, 'слишком часто');
    return { preview: await buildPreview(link, userId) };
  }),
];
