/** Links by which people pass a contact on. */
import type { Services } from '../../services.ts';
import { get, type Route } from '../route.ts';

export const shareLinkRoutes = ({ cfg }: Pick<Services, 'cfg'>): Route[] => [
  get('contact/share', 'user', ({ userId: me, query }) => {
    const userId = query.get('userId') || me;
    return {
      userId,
      link: `${cfg.inviteBase}/?dm=${encodeURIComponent(userId)}`,
      deepLink: `tarvesk://dm/${userId}`,
    };
  }),
];
