/** Where a user says what others may do and see. */
import { cleanPrivacy, NEVER_SAVED } from '../../accounts/privacy.ts';
import type { Services } from '../../services.ts';
import { get, post, type Route } from '../route.ts';

export const privacyRoutes = ({ store }: Pick<Services, 'store'>): Route[] => [
  get('privacy', 'user', ({ userId }) => ({ privacy: store.getPrivacy(userId) ?? NEVER_SAVED })),
  post('privacy', 'user', async ({ userId, body }) => {
    const privacy = cleanPrivacy((await body()).privacy);
    store.putPrivacy(userId, privacy);
    return { ok: true, privacy };
  }),
];
