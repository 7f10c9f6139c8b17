/** Routes by which clients report whether they are in use, and ask whether other users are online. */
import { asText } from '@tarvesk/wire';
import { UNKNOWN } from '../../presence/index.ts';
import { deed, get, type Routes } from '../route.ts';

const REQUEST_MS = 5000;

export const presenceRoutes: Routes = ({
  rules: { isLocal },
  presence: { presenceView, presenceAway, markActive },
}) => [
  get('presence', 'user', async ({ userId: me, query }) => {
    const userId = query.get('userId') ?? '';
    if (isLocal(userId)) return { userId, ...presenceView(userId, me) };
    return (await presenceAway(userId, me, REQUEST_MS)) ?? { userId, ...UNKNOWN };
  }),

  deed('presence', 'user', async ({ userId, body }) => {
    const { state, device } = await body();
    markActive(userId, asText(device), state !== 'away');
  }),
];
