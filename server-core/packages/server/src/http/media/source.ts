/** Opens files, from this server or from the one where they were uploaded. */
import type { PulledMedia } from '../../federation/media-pull.ts';
import type { Rules } from '../../rules.ts';
import type { Services } from '../../services.ts';
import { type MediaReader, piecesOf } from '../../storage/index.ts';

type SourceNeeds = Pick<Services, 'rules' | 'storage' | 'media' | 'federation'>;

export interface MediaSource extends PulledMedia {
  readonly mime: string;
}

export const sourceOf = (reader: MediaReader): MediaSource => ({
  ...reader,
  pieces: (start = 0, end = reader.bytes - 1) => piecesOf(reader, start, end),
});

/** The homeserver where a file was uploaded. Null when that is this one. */
export const originOf = (rules: Pick<Rules, 'isOurDomain'>, origin: string | null): string | null =>
  origin && !rules.isOurDomain(origin) ? origin : null;

/**
 * Opens a file for a user, from this server or from the one where it was uploaded. Null when neither has it; throws
 * when the other server can't give it now.
 */
export async function openMedia(
  { rules, storage, media, federation }: SourceNeeds,
  id: string,
  userId: string,
  named: string | null,
): Promise<MediaSource | null> {
  const origin = originOf(rules, named);
  const storedId = storage.idOf(id, origin);
  const local = await media.open(storedId, [userId]);
  if (local) return sourceOf(local);
  if (!id || !origin) return null;
  const pulled = await federation.pullFederatedMedia(id, origin, userId);
  return pulled && { mime: '', ...pulled };
}
