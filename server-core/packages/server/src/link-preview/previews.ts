/** Makes the card of a link that a user is about to send, and remembers it for a while. */

import { BoundedMap } from '@tarvesk/basics';
import type { PageMeta } from '@tarvesk/client/link-preview';
import type { HttpClient } from '@tarvesk/platform';
import { type CardImage, type CardRequest, imageOf, type LinkPreviewCard, readPage } from './card.ts';
import { createFetchLimited, reasonOf, TOTAL_MS } from './fetch-limited.ts';
import { sniffImage } from './image-header.ts';
import { pictureCard } from './picture-card.ts';
import { createThumbs, type SafeThumb } from './thumb.ts';
import { createVideoCards, youtubeId } from './video-card.ts';

const MAX_HTML = 512 * 1024;
const MAX_IMG = 8 * 1024 * 1024;
const CACHE_MS = 600_000;
const CACHE_MAX = 200;
const RATE_MS = 60_000;
const MAX_RATE = 30;
const RATE_USERS = 100_000;

export interface LinkPreviewNeeds {
  readonly http: Pick<HttpClient, 'request'>;
  readonly now: () => number;
  readonly log: (line: string) => void;
  readonly productUrl?: string;
  readonly env?: NodeJS.ProcessEnv;
}

/** Without the codec, previews have no pictures. */
function hasCodecs(log: LinkPreviewNeeds['log']): boolean {
  try {
    import.meta.resolve('jpeg-js');
    return true;
  } catch {
    log('[preview] нет кодека JPEG: превью ссылок будут без картинок');
    return false;
  }
}

export function createLinkPreviews({ http, now, log, productUrl = '', env = process.env }: LinkPreviewNeeds) {
  const allowLocal = env.TARVESK_PREVIEW_ALLOW_LOCAL === '1';
  const codecsOk = hasCodecs(log);
  const fetchLimited = createFetchLimited({ http, now, allowLocal, productUrl });
  const thumbOf = createThumbs({ codecsOk, now });
  const videoCard = createVideoCards({ fetchLimited, pictureAt, now });
  const cache = new BoundedMap<string, { card: LinkPreviewCard | null }>({
    max: CACHE_MAX,
    ttlMs: CACHE_MS,
    now,
  });
  const asked = new BoundedMap<string, number[]>({ max: RATE_USERS, ttlMs: RATE_MS, now });

  async function pictureAt(
    address: string,
    { deadline, safeThumb }: CardRequest,
  ): Promise<{ image?: CardImage }> {
    if (!address || !codecsOk || now() >= deadline) return {};
    return fetchLimited(address, { maxBytes: MAX_IMG, accept: 'image/*', deadline })
      .then(({ body }) => safeThumb(body))
      .then(imageOf)
      .catch(() => ({}));
  }

  /** Adds the picture to a page's card. The page itself isn't passed on, so that it doesn't stay in memory. */
  const withPicture = async (
    { imageUrl, ...card }: PageMeta,
    request: CardRequest,
  ): Promise<LinkPreviewCard> => ({ ...card, ...(await pictureAt(imageUrl, request)) });

  async function cardOf(link: string, request: CardRequest): Promise<LinkPreviewCard | null> {
    const fetched = await fetchLimited(link, {
      maxBytes: MAX_IMG,
      accept: 'text/html,image/*;q=0.9,*/*;q=0.5',
      deadline: request.deadline,
    });
    const { body, ctype } = fetched;
    const type = ctype.split(';')[0]?.trim() ?? '';
    if (type.startsWith('image/') || (!type.includes('html') && sniffImage(body))) {
      return pictureCard(fetched, request.safeThumb);
    }
    if (!type.includes('html') && !type.includes('xml')) return null;
    const page = readPage({ ...fetched, body: body.subarray(0, MAX_HTML) });
    return page ? withPicture(page, request) : null;
  }

  return {
    /** Makes the card of a link. Never fails: null stands for a link without a card. */
    async buildPreview(address: string, userId: string): Promise<LinkPreviewCard | null> {
      const link = URL.parse(address)?.href;
      if (!link) return null;
      const known = cache.get(link);
      if (known) return known.card;

      const deadline = now() + TOTAL_MS;
      let isLate = false;
      const safeThumb: SafeThumb = async (bytes) => {
        const thumb = await thumbOf(bytes, { userId, deadline });
        isLate ||= thumb !== undefined && 'late' in thumb;
        return thumb;
      };
      const videoId = youtubeId(link);
      if (videoId) {
        const card = await videoCard(link, videoId, { deadline, safeThumb });
        // A card with neither title nor picture isn't kept: the video service may answer next time.
        if (!isLate && (card.title !== 'YouTube' || card.image)) cache.set(link, { card });
        return card;
      }
      const card = await cardOf(link, { deadline, safeThumb }).catch((error: unknown) => {
        if (env.TARVESK_PREVIEW_DEBUG) log(`[preview] ${link} ${reasonOf(error)}`);
        return null;
      });
      // A card whose picture took too long isn't kept: a less busy server can make it with its picture next time.
      if (!isLate) cache.set(link, { card });
      return card;
    },

    rateOk(userId: string): boolean {
      const recent = (asked.get(userId) ?? []).filter((at) => now() - at <= RATE_MS);
      if (recent.length >= MAX_RATE) return false;
      asked.set(userId, [...recent, now()]);
      return true;
    },
  };
}

export type LinkPreviews = ReturnType<typeof createLinkPreviews>;
