/** Gives clients the preview cards of links. */
import type { Area, Home } from '../runtime/home.ts';
import { createLinkPreviews } from './previews.ts';
import { linkPreviewRoutes } from './route.ts';

export const linkPreviewArea = (home: Home): Area => ({
  routes: linkPreviewRoutes(home, createLinkPreviews({ ...home, productUrl: home.cfg.inviteBase })),
});
