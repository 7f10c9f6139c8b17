/** Copies an uploaded file ahead to the homeservers of those who may open it. */
import { homeOf, textsOf } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import type { MediaTags } from '../../storage/index.ts';

/** The largest file of a room that is copied ahead. Larger ones are copied when somebody opens them. */
const GROUP_MAX = 10 * 1024 * 1024;
const MAX_HOMES = 100;

/**
 * Returns the file's id once the file is stored. `homes`: the homeservers of the room's members, as the author's client
 * knows them.
 */
export const copyingAhead =
  ({ storage, federation }: Pick<Services, 'storage' | 'federation'>) =>
  async ({ dm, room }: MediaTags, homes: unknown, storing: Promise<string>): Promise<string> => {
    const mediaId = await storing;
    const isSmall = (storage.metaOf(mediaId)?.bytes ?? 0) <= GROUP_MAX;
    const ofRoom = room && isSmall ? [homeOf(room), ...textsOf(homes, MAX_HOMES)] : [];
    for (const home of new Set([...(dm ?? []).map(homeOf), ...ofRoom])) federation.startPush(home, mediaId);
    return mediaId;
  };
