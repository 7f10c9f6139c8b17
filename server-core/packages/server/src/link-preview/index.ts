/** Link cards for this server's users: pages and pictures are fetched here, so that no app touches the linked site. */
export type { LinkPreviewCard } from './card.ts';
export { createLinkPreviews, type LinkPreviewNeeds, type LinkPreviews } from './previews.ts';
export { linkPreviewRoutes } from './route.ts';
