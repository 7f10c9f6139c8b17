/** A room's name, description, picture and chat background. */
import { asText, cutOr, type Fields, isFields, numberOr } from '@tarvesk/wire';
import { AVATAR_TOO_LARGE, MAX_AVATAR } from '../../accounts/public-profile.ts';
import {
  canManage,
  changedNameOf,
  memberCan,
  type RoomAvatar,
  type RoomBackground,
  type RoomRecord,
} from '../../rooms/index.ts';
import { content, fromModel, ok, Refusal, type RoomOps, refuse } from '../context.ts';

const MAX_PRESET = 39;

const mayChange = (room: RoomRecord, me: string): boolean =>
  canManage(room, me) ||
  (room.type === 'group' && room.members.includes(me) && memberCan(room, me, 'changeInfo'));

export function avatarOf(value: unknown): RoomAvatar | null {
  if (!isFields(value)) return null;
  const data = asText(value.data);
  if (data.length > MAX_AVATAR) throw new Refusal(AVATAR_TOO_LARGE, { status: 413 });
  return { mime: cutOr(value.mime, 60, ''), data };
}

type Picture = Extract<RoomBackground, { type: 'img' }>['media'];

/** An encrypted picture. Its key comes in the clear, or sealed with the room's key. */
function pictureOf(media: unknown): Picture | null {
  if (!isFields(media) || typeof media.mediaId !== 'string' || typeof media.nonce !== 'string') return null;
  const { mediaId, nonce, mime, size, enc, origin, key, ek } = media;
  const sealed = isFields(ek) && typeof ek.ct === 'string' ? ek : null;
  if (typeof key !== 'string' && !sealed) return null;
  return {
    mediaId: mediaId.slice(0, 200),
    nonce: nonce.slice(0, 200),
    mime: cutOr(mime, 60, '') || 'image/jpeg',
    size: numberOr(size, 0),
    ...(enc !== undefined && { enc: typeof enc === 'string' ? enc.slice(0, 200) : Boolean(enc) }),
    ...(typeof origin === 'string' && { origin: origin.slice(0, 200) }),
    ...(typeof key === 'string' && { key: key.slice(0, 200) }),
    ...(sealed && {
      ek: {
        epoch: numberOr(sealed.epoch, 1),
        ct: asText(sealed.ct).slice(0, 400),
        nonce: cutOr(sealed.nonce, 200, ''),
      },
    }),
  };
}

/** Reads a chat background. Null stands for the default one. */
function backgroundOf(value: unknown, by: string, at: number): RoomBackground | null {
  if (!isFields(value) || !value.type) return null;
  const { type, id, dim } = value;
  if (type === 'preset' && typeof id === 'string' && id.length <= MAX_PRESET) return { type, id, at, by };
  const media = type === 'img' ? pictureOf(value.media) : null;
  if (!media) throw new Refusal('Неверный фон', { status: 400 });
  return { type: 'img', dim: Math.min(0.8, Math.max(0, numberOr(dim, 0))), media, at, by };
}

export const profileOps: RoomOps = ({ registry, now }) => ({
  profile: content(({ room, me, params, after, save }) => {
    if (!mayChange(room, me)) {
      const text =
        room.type === 'group'
          ? 'В этой группе вам нельзя менять название, описание и аватар'
          : 'Менять профиль канала может владелец или админ';
      return refuse(403, text);
    }
    const { avatar, name, description, bg }: Fields = params;
    const changed: RoomRecord = {
      ...room,
      ...(avatar !== undefined && { avatar: avatarOf(avatar) }),
      ...(name != null && { name: fromModel(400, () => changedNameOf(name)) }),
      ...(description != null && { description: asText(description).slice(0, 2000) }),
      ...(bg !== undefined && { bg: backgroundOf(bg, me, now()) }),
    };
    const view = save(changed);
    if (room.privacy === 'public') after(() => registry.registryPublishRoom(room));
    return ok(view);
  }),
});
