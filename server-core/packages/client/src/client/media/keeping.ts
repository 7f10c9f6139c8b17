/** Tells whether a file is still there, and keeps it when the chat that it came from is erased. */
import { CLIENT, fieldsOf, listOf, nonEmpty, withQuery } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { copyFile, isMissing } from './copying.ts';
import { dmTag } from './tag.ts';
import type { MediaMembers } from './types.ts';

const MEDIA = `${CLIENT}media`;

/** The path for reading a file. Received attachments name in `_origin` the homeserver where it lies. */
export const readingPath = (route: string, { mediaId, _origin }: AttachmentRecord): string =>
  withQuery(`${MEDIA}/${route}`, { id: mediaId, origin: _origin || null });

export function mediaKeeping(c: Client) {
  async function isOnDrive({ mediaId, drive }: AttachmentRecord): Promise<boolean | null> {
    if (listOf(fieldsOf(drive).chunks).length === 0) return false;
    const { ok, unavailable } = await c.driveVerifyManifests([{ id: mediaId, drive }]);
    return unavailable ? null : ok.length > 0;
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
      const drive = await isOnDrive(att);
      return { ok: server || drive || (server === null && drive === null), server, drive };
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
      try {
        const copy = await copyFile(c, att, dmTag(c.userId));
        return copy && { ...copy, favOwn: true, favSrc: att.mediaId };
      } catch (error) {
        return isMissing(error) ? { missing: true } : null;
      }
    },
  } satisfies Partial<MediaMembers>;
}
