/** Links by which people pass a contact on. */
import { get, type Routes } from '../route.ts';

/** A link to the operator's invite site. Without such a site it is one that only the app can open. */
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
