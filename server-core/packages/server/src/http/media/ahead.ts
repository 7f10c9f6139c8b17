/** A file follows its message: it is copied ahead to the homeservers of those who may open it. */
import { homeOf, textsOf } from '@tarvesk/wire';
import type { Services } from '../../services.ts';
import type { MediaTags } from '../../storage/index.ts';

/** Larger files of groups come when they are first opened. */
const GROUP_MAX = 10 * 1024 * 1024;
const MAX_HOMES = 100;

/** `homes`: where the members of the room are at home, as the author knows them. Gives the file's id. */
export const copyingAhead =
  ({ storage, federation }: Pick<Services, 'storage' | 'federation'>) =>
  async ({ dm, room }: MediaTags, homes: unknown, storing: Promise<string>): Promise<string> => {
    const mediaId = await storing;
    const isSmall = (storage.metaOf(mediaId)?.bytes ?? 0) <= GROUP_MAX;
    const ofRoom = room && isSmall ? [homeOf(room), ...textsOf(homes, MAX_HOMES)] : [];
    for (const home of new Set([...(dm ?? []).map(homeOf), ...ofRoom])) federation.startPush(home, mediaId);
    return mediaId;
  };
