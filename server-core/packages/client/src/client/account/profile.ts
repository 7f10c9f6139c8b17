/** What others see of users, who is online, and how this device is woken. */
import {
  CLIENT,
  type Fields,
  fieldsOf,
  isFields,
  isUserId,
  listOf,
  numberOr,
  textOr,
  withQuery,
} from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

export interface Profile {
  /** The name that the user has chosen himself. It doesn't prove who he is. */
  displayName: string;
  bio: string;
  avatar: { mime: string; data: string } | null;
  /** Whether the account has ended. */
  deleted: boolean;
  [field: string]: unknown;
}

export interface Presence {
  online: boolean;
  /** When the user was last online. 0 when that is unknown or hidden. */
  lastSeen: number;
  [field: string]: unknown;
}

export interface StoredChat {
  peer: string;
  lastAt: number;
  /** The number of stored messages in this chat. */
  count: number;
}

export interface ProfileMembers {
  getProfile(userId: string): Promise<Profile>;
  setProfile(fields: Fields): Promise<Fields>;
  presence(userId: string): Promise<Presence>;
  /**
   * Tells the homeserver that the app is "active" or "away". A device counts as active for 75 s, so call this now and
   * then while the app is in the foreground. Null when the homeserver wasn't reached.
   */
  setPresence(state: string): Promise<Fields | null>;
  /** The people of the stored direct chats, newest first. */
  listChats(): Promise<StoredChat[]>;
  /** Gives links that lead to a contact, or to the user himself. */
  contactShare(userId?: string | null): Promise<Fields>;
  /**
   * Names an HTTPS address that the homeserver calls, without content, when a message waits for this device. Posts of
   * channels, and of groups with a key of their own, don't cause a call. The homeserver forgets the address when the
   * login ends, so name it at each start and after each sign-in.
   */
  registerPush(endpoint?: string | null): Promise<Fields>;
  unregisterPush(): Promise<Fields>;
}

export function profile(c: Client): ProfileMembers {
  const get = (path: string, userId: string): Promise<Fields> => c._get(withQuery(CLIENT + path, { userId }));

  return {
    async getProfile(userId) {
      const profile = await get('profile', userId);
      const { mime, data } = fieldsOf(profile.avatar);
      return {
        ...profile,
        displayName: textOr(profile.displayName, ''),
        bio: textOr(profile.bio, ''),
        avatar: typeof mime === 'string' && typeof data === 'string' ? { mime, data } : null,
        deleted: Boolean(profile.deleted),
      };
    },
    setProfile: (fields) => c._post(`${CLIENT}profile`, fields),
    async presence(userId) {
      const presence = await get('presence', userId);
      return { ...presence, online: Boolean(presence.online), lastSeen: numberOr(presence.lastSeen, 0) };
    },

    async setPresence(state) {
      const body = { state: state === 'away' ? 'away' : 'active', ...(c.deviceId && { device: c.deviceId }) };
      return c._post(`${CLIENT}presence`, body).catch(() => null);
    },

    async listChats() {
      const { chats } = await c._get(`${CLIENT}chats`);
      return listOf(chats)
        .filter(isFields)
        .flatMap(({ peer, lastAt, count }) =>
          isUserId(peer) ? [{ peer, lastAt: numberOr(lastAt, 0), count: numberOr(count, 0) }] : [],
        );
    },
    contactShare: (userId) => get('contact/share', userId || c.userId),

    async registerPush(endpoint) {
      if (!c.token) return { ok: false };
      return c._post(`${CLIENT}push/register`, { endpoint: endpoint || '', deviceId: c.deviceId || '' });
    },
    unregisterPush: () => c.registerPush(''),
  };
}
