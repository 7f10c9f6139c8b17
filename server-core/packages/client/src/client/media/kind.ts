/** What sort of media an attachment is, for people and for the receiver's media privacy. */
import { type Json, textOr } from '../../util/read.ts';

export type MediaKind = 'voice' | 'video' | 'photo' | 'file';

export function attMediaKind(att: Json | null | undefined): MediaKind {
  if (att?.voice) return 'voice';
  if (att?.videoNote) return 'video';
  const mime = textOr(att?.mime, '');
  if (mime.startsWith('image/')) return 'photo';
  return mime.startsWith('video/') ? 'video' : 'file';
}
