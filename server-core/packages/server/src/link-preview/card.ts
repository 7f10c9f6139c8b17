/** What a client puts into its encrypted message beside a link. */
import { type PageMeta, parseHtmlMeta } from '@tarvesk/client/link-preview';
import type { ImageKind } from './image-header.ts';
import type { Thumb, ThumbResult } from './thumb.ts';

/** `w` and `h` are the size of the picture itself, not of the thumbnail. */
export type CardImage = Pick<Thumb, 'mime' | 'data' | 'w' | 'h'>;

export interface LinkPreviewCard {
  url: string;
  site: string;
  title: string;
  desc: string;
  image?: CardImage;
  /** Absent on the card of a web page. */
  kind?: 'image' | 'video';
  /** The kind of a picture that could not be written anew. */
  nothumb?: ImageKind;
  author?: string;
  provider?: 'youtube';
  videoId?: string;
}

/** The card's picture, when there is a thumbnail. */
export function imageOf(thumb: ThumbResult): { image?: CardImage } {
  if (!thumb || !('data' in thumb)) return {};
  const { mime, data, w, h } = thumb;
  return { image: { mime, data, w, h } };
}

export const withoutWww = (host: string): string => host.replace(/^www\./, '');

/** What a page says of itself. The texts are copies: as parts of the page they would keep all of it in memory. */
export const readPage = (body: Buffer, url: string): PageMeta | undefined =>
  structuredClone(parseHtmlMeta(body.toString('utf8'), url));
