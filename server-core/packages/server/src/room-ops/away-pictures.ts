/**
 * Keeps pictures of rooms on other homeservers. When a large group changes, all its members here ask for it at once, and its
 * home would send each of them the picture.
 */
import { BoundedMap } from '@tarvesk/basics';
import { MAX_PICTURES, pictureTag } from '@tarvesk/crypto/picture-tag';
import { asText, type Fields, fieldsOf } from '@tarvesk/wire';
import { type RoomAvatar, splitJoin } from '../rooms/index.ts';
import type { RoomOpResult } from './context.ts';
import type { RoomOpRequest } from './forward.ts';
import { avatarOf } from './operations/profile.ts';

export function createAwayPictures(
  federateRoomOp: (roomId: string, request: RoomOpRequest) => Promise<RoomOpResult>,
) {
  /** The pictures of the rooms that were shown last. */
  const pictures = new BoundedMap<string, RoomAvatar | null>({ max: MAX_PICTURES });

  return {
    /** Throws when the picture is larger than a room may have. */
    notePicture({ id, avatar }: Fields): void {
      const roomId = asText(id);
      if (avatar && avatar !== pictures.get(roomId)) pictures.set(roomId, avatarOf(avatar));
    },

    /** Asks the room's home for the room. The picture comes along only when this server doesn't have it. */
    async lookAway(me: string, params: Fields): Promise<RoomOpResult> {
      const held = pictures.get(splitJoin(params.roomId).roomId);
      const avatarTag = pictureTag(held) ?? params.avatarTag;
      const request = { ...params, ...(held && { avatarTag }), op: 'get', me };
      const result = await federateRoomOp(asText(params.roomId), request);
      const view = fieldsOf(result.data);
      const isLacking = held && view.avatarTag === avatarTag && params.avatarTag !== avatarTag;
      return isLacking ? { ...result, data: { ...view, avatar: held } } : result;
    },
  };
}
