/** The card of a link to a video: its page alone tells robots little, so the service's own description is asked too. */
import { textOr } from '@tarvesk/basics';
import { fieldsOf } from '@tarvesk/wire';
import { type CardImage, type CardRequest, type LinkPreviewCard, readPage, withoutWww } from './card.ts';
import type { FetchLimited } from './fetch-limited.ts';

const HOSTS = {
  web: 'www.youtube.com',
  short: 'youtu.be',
  embed: 'www.youtube-nocookie.com',
  thumbs: ['i.ytimg.com', 'img.youtube.com'],
};
const OEMBED_BYTES = 64 * 1024;
const PAGE_BYTES = 768 * 1024;
const PAGE_MS = 7000;
const VIDEO_ID = /^[\w-]{6,20}$/;
/** With this header the video service shows a video's page. Otherwise it asks about cookies first. */
const CONSENT = { cookie: 'SOCS=CAI; CONSENT=YES+' };

interface VideoNeeds {
  readonly fetchLimited: FetchLimited;
  /** The thumbnail of a picture, if one can be had in time. */
  readonly pictureAt: (address: string, request: CardRequest) => Promise<{ image?: CardImage }>;
  readonly now: () => number;
}

interface VideoTexts {
  title: string;
  desc: string;
  author: string;
  thumbnailUrl: string;
}

export function youtubeId(link: string): string | undefined {
  const url = URL.parse(link);
  if (!url) return undefined;
  const host = url.hostname.replace(/^(www|m|music)\./, '');
  const [first, second] = url.pathname.slice(1).split('/');
  let id: string | null | undefined;
  if (host === HOSTS.short) id = first;
  else if (host === withoutWww(HOSTS.web) || host === withoutWww(HOSTS.embed)) {
    if (url.pathname === '/watch') id = url.searchParams.get('v');
    else if (first && ['shorts', 'embed', 'live', 'v'].includes(first)) id = second;
  }
  return id && VIDEO_ID.test(id) ? id : undefined;
}

export function createVideoCards({ fetchLimited, pictureAt, now }: VideoNeeds) {
  async function oembed(watch: string, deadline: number) {
    const url = `https://${HOSTS.web}/oembed?format=json&url=${encodeURIComponent(watch)}`;
    const { body } = await fetchLimited(url, {
      maxBytes: OEMBED_BYTES,
      accept: 'application/json',
      deadline,
    });
    return fieldsOf(JSON.parse(body.toString('utf8')));
  }

  async function watchPage(watch: string, deadline: number) {
    const fetched = await fetchLimited(watch, {
      maxBytes: PAGE_BYTES,
      truncate: true,
      accept: 'text/html',
      headers: CONSENT,
      deadline: Math.min(deadline, now() + PAGE_MS),
    });
    const isVideoSite = withoutWww(new URL(fetched.url).hostname).endsWith(withoutWww(HOSTS.web));
    return isVideoSite ? readPage(fetched) : undefined;
  }

  /** Asks the service's own description and the video's page. Either may fail; without both the title is "YouTube". */
  async function videoTexts(watch: string, deadline: number): Promise<VideoTexts> {
    const [info, page] = await Promise.all([
      oembed(watch, deadline).catch(() => fieldsOf(null)),
      watchPage(watch, deadline).catch(() => undefined),
    ]);
    const pageTitle = page?.title.replace(/\s+-\s+YouTube$/, '') ?? '';
    const isBare = /^\s*-?\s*YouTube\s*$/i.test(pageTitle);
    const pageDesc = page?.desc.trim() ?? '';
    const isSlogan = /^Enjoy the videos and music you love/i.test(pageDesc);
    const author = textOr(info.author_name, '');
    return {
      title: textOr(info.title, '') || (isBare ? '' : pageTitle) || 'YouTube',
      author,
      desc: (isSlogan ? '' : pageDesc) || author,
      thumbnailUrl: textOr(info.thumbnail_url, ''),
    };
  }

  async function thumbnail(
    id: string,
    offered: string,
    request: CardRequest,
  ): Promise<{ image?: CardImage }> {
    const [first, second] = HOSTS.thumbs;
    const addresses = [
      `https://${first}/vi/${id}/hqdefault.jpg`,
      offered,
      `https://${second}/vi/${id}/hqdefault.jpg`,
      `https://${first}/vi/${id}/mqdefault.jpg`,
    ];
    for (const address of new Set(addresses)) {
      const found = await pictureAt(address, request);
      if (found.image) return found;
    }
    return {};
  }

  return async (url: string, videoId: string, request: CardRequest): Promise<LinkPreviewCard> => {
    const watch = `https://${HOSTS.web}/watch?v=${videoId}`;
    const { thumbnailUrl, ...texts } = await videoTexts(watch, request.deadline);
    const image = await thumbnail(videoId, thumbnailUrl, request);
    return { url, site: 'YouTube', ...texts, kind: 'video', provider: 'youtube', videoId, ...image };
  };
}
