/** Link cards: they travel inside the encrypted message, so that no reader's device touches the linked site. */
export { type BuildLinkPreviewOptions, buildLinkPreview, type CardImage, type PageCard } from './card.ts';
export { firstUrl, LINK_RE } from './first-url.ts';
export { type PageMeta, parseHtmlMeta } from './page-meta.ts';
