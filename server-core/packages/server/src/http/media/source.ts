/** Where a file is read from: this server, or the one where it was uploaded. */
import type { PulledMedia } from '../../federation/media-pull.ts';
import type { Rules } from '../../rules.ts';
import type { Services } from '../../services.ts';
import { type MediaReader, piecesOf } from '../../storage/index.ts';

type SourceNeeds = Pick<Services, 'rules' | 'storage' | 'media' | 'federation'>;

export interface MediaSource extends PulledMedia {
  readonly mime: string;
}

const sourceOf = (reader: MediaReader): MediaSource => ({
  ...reader,
  pieces: (start = 0, end = reader.bytes - 1) => piecesOf(reader, start, end),
});

/** Who asks, and the homeserver that they name as the file's origin. */
interface Asker {
  /** A user of this server, or the network of another one. */
  readonly reader: string;
  readonly origin: string | null;
}

/** Whose file is meant: null for one that was uploaded here. */
export const originOf = (rules: Pick<Rules, 'isOurDomain'>, origin: string | null): string | null =>
  origin && !rules.isOurDomain(origin) ? origin : null;

/** Null when neither has the file. Fails when it exists but can't be had now. */
export async function openMedia(
  { rules, storage, media, federation }: SourceNeeds,
  id: string,
  { reader, origin: named }: Asker,
): Promise<MediaSource | null> {
  const origin = originOf(rules, named);
  const storedId = storage.idOf(id, origin);
  const local = await media.open(storedId, reader);
  if (local) return sourceOf(local);
  if (!id || !origin) return null;
  const pulled = await federation.pullFederatedMedia(id, origin, reader);
  return pulled && { mime: '', ...pulled };
}
