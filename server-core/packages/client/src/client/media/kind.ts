/** The kinds of attachments that a user can refuse, and their Russian names. */
import { type Fields, textOr } from '@tarvesk/wire';

const WORDS = { voice: 'голосовые', photo: 'фото', video: 'видео', file: 'файлы' } as const;

export type MediaKind = keyof typeof WORDS;
export const MEDIA_KINDS = Object.keys(WORDS) as MediaKind[];

export function attMediaKind(att: Fields | null | undefined): MediaKind {
  if (att?.voice) return 'voice';
  if (att?.videoNote) return 'video';
  const mime = textOr(att?.mime, '').toLowerCase();
  if (mime.startsWith('image/')) return 'photo';
  return mime.startsWith('video/') ? 'video' : 'file';
}

export const mediaKindWordRu = (kind: unknown): string =>
  MEDIA_KINDS.includes(kind as MediaKind) ? WORDS[kind as MediaKind] : 'такие вложения';
