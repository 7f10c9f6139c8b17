/** The animations of gifts. Their hash names the content, so none is fetched twice. */
import { AppError, BoundedMap } from '@tarvesk/basics';
import { bytesToB64 } from '@tarvesk/crypto/base64';
import type { Client } from '../types/client.ts';
import type { GiftFile, GiftMembers } from './types.ts';

const MAX_KEPT = 200;
const IMAGES: ReadonlyMap<string, string> = new Map([
  ['image/gif', 'gif'],
  ['image/webp', 'webp'],
]);

async function readGift(response: Response): Promise<GiftFile> {
  if (!response.ok) throw new AppError(`gift media ${response.status}`, { code: 'not-found' });
  const mime = (response.headers.get('content-type') ?? '').split(';')[0]?.trim() ?? '';
  const type = response.headers.get('x-gift-type') || IMAGES.get(mime) || 'lottie';
  if (type === 'lottie') return { type, mime: 'application/json', text: await response.text() };
  const bytes = new Uint8Array(await response.arrayBuffer());
  return { type, mime: mime || (type === 'gif' ? 'image/gif' : 'image/webp'), bytes, b64: bytesToB64(bytes) };
}

export function giftMedia(c: Client): Pick<GiftMembers, 'giftMedia'> {
  /** The least recently used animation goes first. Downloads under way are kept too, so that all who ask share one. */
  const kept = new BoundedMap<string, Promise<GiftFile>>({ max: MAX_KEPT });

  function fetchGift(h: string): Promise<GiftFile> {
    const download = c.bank.fetch(`/api/gifts/media/${h}`).then(readGift);
    download.catch(() => {
      if (kept.get(h) === download) kept.delete(h);
    });
    return download;
  }

  return {
    async giftMedia(h) {
      if (!/^[0-9a-f]{40}$/.test(h)) throw new AppError('bad gift media id', { code: 'bad-request' });
      const file = kept.get(h) ?? fetchGift(h);
      kept.set(h, file);
      return file;
    },
  };
}
