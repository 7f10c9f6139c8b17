/** The link by which a user passes a contact on to others. */
import { get, type Routes } from '../route.ts';

/** A link that opens the operator's invite site. If there is no invite site, only the app can open the link. */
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
