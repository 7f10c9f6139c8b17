/** The messages and files that a host knows of a direct chat, so that both sides can delete them. */
import { textsOf } from '@tarvesk/wire';

export interface KnownChat {
  readonly msgIds?: readonly string[];
  readonly mediaIds?: readonly string[];
  readonly driveChunks?: readonly string[];
}

/** The texts of a list, each once and without empty ones. */
const cleanIds = (ids: unknown, max: number): string[] => [...new Set(textsOf(ids))].slice(0, max);

/** As much of a known chat as one request takes. */
export const listable = ({ msgIds, mediaIds, driveChunks }: KnownChat) => ({
  msgIds: cleanIds(msgIds, 20_000),
  mediaIds: cleanIds(mediaIds, 5000),
  driveChunks: cleanIds(driveChunks, 5000),
});
