/** Reads title, description and picture of a web page. Strangers write pages, so reading one must never take long. */
import { decodeReferences } from './character-references.ts';
import { ADDRESS_UNITS } from './first-url.ts';

const TITLE_UNITS = 120;
const DESC_UNITS = 220;
const SITE_UNITS = 60;

export interface PageMeta {
  url: string;
  site: string;
  title: string;
  desc: string;
  /** The full address of the page's picture, or empty. */
  imageUrl: string;
}

const QUOTED_CONTENT = /content\s*=\s*["']([^"']*)["']/i;
const BARE_CONTENT = /content\s*=([^\s>]+)/i;
const KEYS = {
  title: ['og:title', 'twitter:title'],
  desc: ['og:description', 'twitter:description', 'description'],
  site: ['og:site_name'],
  image: ['og:image', 'og:image:url', 'twitter:image'],
};

function clip(text: string, units: number): string {
  return text.length > units ? `${text.slice(0, units - 1).trimEnd()}…` : text;
}

const decoded = (text: string): string => decodeReferences(text).trim();

/** The text inside each meta tag. */
function metaTags(html: string): string[] {
  const tags: string[] = [];
  const start = /<meta/gi;
  while (start.exec(html)) {
    const end = html.indexOf('>', start.lastIndex);
    if (end === -1) break;
    tags.push(html.slice(start.lastIndex, end));
    start.lastIndex = end;
  }
  return tags;
}

/** The value of the first of these keys that the page has. */
function metaValue(tags: readonly string[], keys: readonly string[]): string {
  for (const key of keys) {
    // The dot stands for the character between the tag's name and the attribute.
    const named = new RegExp(`.(?:property|name)\\s*=\\s*["']${key}["']`, 'is');
    const tag = tags.find((text) => named.test(text)) ?? '';
    const value = decoded((QUOTED_CONTENT.exec(tag) ?? BARE_CONTENT.exec(tag))?.[1] ?? '');
    if (value) return value;
  }
  return '';
}

function titleElement(html: string): string {
  const start = html.search(/<title/i);
  const open = start === -1 ? -1 : html.indexOf('>', start);
  if (open === -1) return '';
  const inner = html.slice(open + 1);
  const end = inner.search(/<\/title>/i);
  return end === -1 ? '' : decoded(inner.slice(0, end));
}

/**
 * Reads what a page says about itself. Undefined when it has neither title nor description. Raises for a character
 * reference that stands for no character.
 */
export function parseHtmlMeta(html: string | null | undefined, finalUrl: string): PageMeta | undefined {
  const page = html ?? '';
  const tags = metaTags(page);
  const host = URL.parse(finalUrl)?.hostname.replace(/^www\./, '') ?? '';
  const title = clip(metaValue(tags, KEYS.title) || titleElement(page), TITLE_UNITS);
  const desc = clip(metaValue(tags, KEYS.desc), DESC_UNITS);
  const site = clip(metaValue(tags, KEYS.site) || host, SITE_UNITS);
  if (!title && !desc) return undefined;
  const image = metaValue(tags, KEYS.image);
  const picture = image && image.length <= ADDRESS_UNITS ? URL.parse(image, finalUrl) : null;
  return { url: finalUrl, site, title, desc, imageUrl: picture?.href ?? '' };
}
