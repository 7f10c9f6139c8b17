/** Gives a personal chat background the one form that all devices accept. */
import { type Fields, isFields, textOr } from '@tarvesk/wire';

export type ChatBackground =
  | { type: 'none' }
  | { type: 'preset'; id: string }
  | { type: 'img'; ref: string; dim: number; media: BackgroundMedia };

interface BackgroundMedia {
  mediaId: string;
  key: string;
  nonce: string;
  mime: string;
  size: number;
  enc?: number;
  origin?: string;
}

const MAX_DIM = 0.8;

function cleanMedia(media: unknown): BackgroundMedia | null {
  if (!isFields(media) || !media.mediaId || !media.key || !media.nonce) return null;
  return {
    mediaId: String(media.mediaId),
    key: String(media.key),
    nonce: String(media.nonce),
    mime: textOr(media.mime, '') || 'image/jpeg',
    size: Number(media.size) || 0,
    ...(media.enc ? { enc: Number(media.enc) } : {}),
    ...(media.origin ? { origin: String(media.origin) } : {}),
  };
}

function cleanImage(bg: Fields): ChatBackground | null {
  const media = cleanMedia(bg.media);
  if (!media) return null;
  const dim = Math.min(MAX_DIM, Math.max(0, Number(bg.dim) || 0));
  return { type: 'img', ref: String(bg.ref || media.mediaId).slice(0, 80), dim, media };
}

export function cleanChatBg(bg: unknown): ChatBackground | null {
  if (!isFields(bg)) return null;
  if (bg.type === 'none') return { type: 'none' };
  if (bg.type === 'preset')
    return typeof bg.id === 'string' && bg.id.length < 40 ? { type: 'preset', id: bg.id } : null;
  return bg.type === 'img' ? cleanImage(bg) : null;
}
