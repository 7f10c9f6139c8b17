/** The card of a link that is a picture itself. */
import { imageOf, type LinkPreviewCard, withoutWww } from './card.ts';
import type { Fetched } from './fetch-limited.ts';
import { sniffImage } from './image-header.ts';
import type { SafeThumb } from './thumb.ts';

const KIND_NAMES = { jpeg: 'JPEG', png: 'PNG', gif: 'GIF', webp: 'WebP' };

function fileName(url: URL): string {
  try {
    // A path that ends in a slash gives an empty name, hence the fallback. Malformed percent
    // escapes make decodeURIComponent throw, which leads to the same word.
    return decodeURIComponent(url.pathname.split('/').at(-1) ?? '') || 'image';
  } catch {
    return 'image';
  }
}

export async function pictureCard(
  { url, body }: Fetched,
  safeThumb: SafeThumb,
): Promise<LinkPreviewCard | null> {
  const kind = sniffImage(body);
  // Bytes of no known kind skip the thumbnail work and give no card.
  const thumb = kind && (await safeThumb(body));
  if (!thumb) return null;
  const address = new URL(url);
  const about = `${KIND_NAMES[kind]} · ${Math.round(body.length / 1024)} КБ`;
  const card = { url, kind: 'image' as const, site: withoutWww(address.hostname), title: fileName(address) };
  // A result without `data` still makes a card, but without dimensions, and `nothumb` carries the
  // kind instead.
  if (!('data' in thumb)) return { ...card, desc: about, nothumb: kind };
  return { ...card, desc: `${thumb.w}×${thumb.h} · ${about}`, ...imageOf(thumb) };
}
