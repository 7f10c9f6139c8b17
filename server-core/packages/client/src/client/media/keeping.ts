/** Where a file lies, whether it is still there, and how it outlives the chat it came from. */
import { CLIENT, type Fields, isFields, nonEmpty, withQuery } from '@tarvesk/wire';
import { homeOf } from '../links.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { sizeOf } from './record.ts';
import type { MediaMembers } from './types.ts';

const MEDIA = `${CLIENT}media`;
/** Waits about five minutes for a copy: the file may have to come from another homeserver first. */
const MAX_MOVED = 2_400_000;

/** The path of a reading route; only a received record knows another homeserver. */
export const readingPath = (route: string, { mediaId, _origin }: AttachmentRecord): string =>
  withQuery(`${MEDIA}/${route}`, { id: mediaId, origin: _origin || null });

type Needs = Pick<Client, 'userId' | 'baseUrl' | 'mediaExists' | '_get' | '_post'>;
type Members = Pick<
  MediaMembers,
  'mediaRawUrl' | 'mediaExists' | 'attachmentAvailable' | 'mediaKeep' | 'copyMedia'
>;

export function mediaKeeping(c: Needs): Members {
  async function copyBlob(
    mediaId: string,
    from: string | null | undefined,
    size = 0,
  ): Promise<string | null> {
    const isOther = from && from !== homeOf(c.userId);
    const body = { id: mediaId, ...(isOther && { origin: from }) };
    const reply = await c._post(`${MEDIA}/copy`, body, true, undefined, Math.min(size, MAX_MOVED));
    return nonEmpty(reply.mediaId);
  }

  /** The old preview vanishes with the chat: an own copy, or none. */
  async function copyPreview(thumb: unknown, from: string | null | undefined): Promise<Fields | null> {
    const mediaId = isFields(thumb) ? nonEmpty(thumb.mediaId) : null;
    if (!isFields(thumb) || !mediaId) return null;
    const copy = await copyBlob(mediaId, from).catch(() => null);
    return copy ? { ...thumb, mediaId: copy } : null;
  }

  return {
    mediaRawUrl: (att) => c.baseUrl + readingPath('raw', att),

    async mediaExists(att) {
      if (!att?.mediaId) return false;
      try {
        const { unknown, has } = await c._get(readingPath('has', att));
        return unknown || typeof has !== 'boolean' ? null : has;
      } catch {
        return null;
      }
    },

    async attachmentAvailable(att) {
      const server = await c.mediaExists(att);
      // Nothing here can read the drive: a copy there may exist.
      const drive = isFields(att.drive) ? null : false;
      return { ok: server === true || (server === null && drive === null), server, drive };
    },

    async mediaKeep(ids) {
      const mediaIds = [...new Set(ids.map(nonEmpty))].filter((id) => id !== null);
      if (mediaIds.length === 0) return { ok: true, kept: 0 };
      try {
        return await c._post(`${MEDIA}/keep`, { mediaIds });
      } catch {
        return { ok: false };
      }
    },

    async copyMedia(att) {
      if (!att?.mediaId || att.favOwn) return null;
      const { _origin, origin, driveMiss, driveTries, thumb, ...kept } = att;
      const from = _origin || origin;
      try {
        const mediaId = await copyBlob(att.mediaId, from, sizeOf(att) ?? 0);
        if (!mediaId) return null;
        const preview = await copyPreview(thumb, from);
        return { ...kept, mediaId, favOwn: true, favSrc: att.mediaId, ...(preview && { thumb: preview }) };
      } catch (error) {
        return /медиа не найдено/i.test(String(error)) ? { missing: true } : null;
      }
    },
  };
}
