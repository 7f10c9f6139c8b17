/** What anybody may see of a user. */
import { AppError } from '@tarvesk/basics';
import { fieldsOf, localOf } from '@tarvesk/wire';
import type { ProfileRecord } from '../store/index.ts';
import type { AccountNeeds } from './needs.ts';
import { assertWeight } from './weight.ts';

/** The most characters of a user's or room's picture. It is sent as base64, which is a third longer than the picture. */
export const MAX_AVATAR = 700_000;
export const AVATAR_TOO_LARGE = 'Аватар слишком большой (макс ~512КБ)';

const FIELDS = ['displayName', 'bio', 'birthday', 'phone', 'showPhone', 'personalChannel', 'avatar'] as const;

export function createProfiles({ store }: AccountNeeds) {
  function publicProfile(userId: string): object {
    const tombstone = store.getTombstone(userId);
    if (tombstone && tombstone.state !== 'memorial') {
      const nothing = { displayName: '', bio: '', birthday: '', personalChannel: '', avatar: null };
      return { userId, deleted: true, deletedAt: tombstone.at || null, ...nothing };
    }
    const { displayName, bio, birthday, personalChannel, avatar, phone, showPhone } =
      store.getProfile(userId) ?? {};
    const shown = {
      displayName: displayName || localOf(userId),
      bio: bio || '',
      birthday: birthday || '',
      avatar: avatar || null,
    };
    if (tombstone) {
      return { userId, memorial: true, diedOn: tombstone.diedOn ?? null, ...shown, personalChannel: '' };
    }
    return {
      userId,
      ...shown,
      personalChannel: personalChannel || '',
      ...(showPhone === true && phone ? { phone } : undefined),
    };
  }

  return {
    publicProfile,

    change(userId: string, sent: Record<string, unknown>): object {
      const { data } = fieldsOf(sent.avatar);
      if (typeof data === 'string' && data.length > MAX_AVATAR) {
        throw new AppError(AVATAR_TOO_LARGE, { status: 413 });
      }
      const fields: ProfileRecord = {};
      for (const field of FIELDS)
        if (Object.hasOwn(sent, field)) Object.assign(fields, { [field]: sent[field] });
      const { avatar, ...texts } = fields;
      assertWeight(texts, 'profile');
      assertWeight({ ...fieldsOf(avatar), data: undefined }, 'profile');
      store.setProfile(userId, fields);
      return publicProfile(userId);
    },
  };
}
