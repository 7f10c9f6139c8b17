/** Links by which people pass a contact on. */
import { get, type Routes } from '../route.ts';

/** Opens in a browser where the operator has named an invite site; without one, only the application can open it. */
export const shareLink = (inviteBase: string, query: string, deepLink: string): string =>
  inviteBase ? `${inviteBase}/?${query}` : deepLink;

export const shareLinkRoutes: Routes = ({ cfg }) => [
  get('contact/share', 'user', ({ userId: me, query }) => {
    const userId = query.get('userId') || me;
    const deepLink = `tarvesk://dm/${userId}`;
    return {
      userId,
      link: shareLink(cfg.inviteBase, `dm=${encodeURIComponent(userId)}`, deepLink),
      deepLink,
    };
  }),
];
