/** The preview of a link: site, title, text and picture. The sender's client puts it into the encrypted message. */
import { isUtf8 } from 'node:buffer';
import { type PageMeta, parseHtmlMeta } from '@tarvesk/client/link-preview';
import type { Fetched } from './fetch-limited.ts';
import type { ImageKind } from './image-header.ts';
import type { SafeThumb, Thumb, ThumbResult } from './thumb.ts';

/** `w` and `h` are the size of the picture itself, not of the thumbnail. */
export type CardImage = Pick<Thumb, 'mime' | 'data' | 'w' | 'h'>;

export interface LinkPreviewCard {
  url: string;
  site: string;
  title: string;
  desc: string;
  image?: CardImage;
  /** What the link leads to. Absent for a web page. */
  kind?: 'image' | 'video';
  /** The format of the picture, if no thumbnail could be made of it. */
  nothumb?: ImageKind;
  author?: string;
  provider?: 'youtube';
  videoId?: string;
}

/** The limits for making one card. */
export interface CardRequest {
  readonly deadline: number;
  readonly safeThumb: SafeThumb;
}

/** The picture of a card, if there is a thumbnail. */
export function imageOf(thumb: ThumbResult): { image?: CardImage } {
  if (!thumb || !('data' in thumb)) return {};
  const { mime, data, w, h } = thumb;
  return { image: { mime, data, w, h } };
}

export const withoutWww = (host: string): string => host.replace(/^www\./, '');

const CHARSET = /charset=["']?([\w-]+)/i;
const HEAD_BYTES = 1024;

/** Old sites use other encodings than UTF-8. Some declare such an encoding and write UTF-8 all the same. */
function textOf(body: Buffer, ctype: string): string {
  const declared = CHARSET.exec(ctype) ?? CHARSET.exec(body.toString('latin1', 0, HEAD_BYTES));
  if (!declared || isUtf8(body)) return body.toString('utf8');
  try {
    return new TextDecoder(declared[1]).decode(body);
  } catch {
    return body.toString('utf8');
  }
}

/** Reads a page's title, description and picture. They are copied out of the page, which would else stay in memory. */
export const readPage = ({ body, url, ctype }: Fetched): PageMeta | undefined =>
  structuredClone(parseHtmlMeta(textOf(body, ctype), url));
