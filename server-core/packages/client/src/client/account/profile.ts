/** What others see of users, who is online, and how this device is woken. */
import { CLIENT, type Fields, isFields, listOf, withQuery } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

export interface ProfileMembers {
  getProfile(userId: string): Promise<Fields>;
  setProfile(fields: Fields): Promise<Fields>;
  presence(userId: string): Promise<Fields>;
  /**
   * Tell "active" now and then while the app is in the foreground: a device counts as active for 75 s. Null: it was not
   * told.
   */
  setPresence(state: string): Promise<Fields | null>;
  /** The people of the stored direct chats, newest first. */
  listChats(): Promise<Fields[]>;
  /** Links to a contact; without a user to oneself. */
  contactShare(userId?: string | null): Promise<Fields>;
  /** An HTTPS address that is called, without content, when something waits for this device. */
  registerPush(endpoint?: string | null): Promise<Fields>;
  unregisterPush(): Promise<Fields>;
}

export function profile(c: Client): ProfileMembers {
  const get = (path: string, userId: string): Promise<Fields> => c._get(withQuery(CLIENT + path, { userId }));

  return {
    getProfile: (userId) => get('profile', userId),
    setProfile: (fields) => c._post(`${CLIENT}profile`, fields),
    presence: (userId) => get('presence', userId),

    async setPresence(state) {
      const body = { state: state === 'away' ? 'away' : 'active', ...(c.deviceId && { device: c.deviceId }) };
      return c._post(`${CLIENT}presence`, body).catch(() => null);
    },

    async listChats() {
      const { chats } = await c._get(`${CLIENT}chats`);
      return listOf(chats).filter(isFields);
    },
    contactShare: (userId) => get('contact/share', userId || c.userId),

    async registerPush(endpoint) {
      if (!c.token) return { ok: false };
      return c._post(`${CLIENT}push/register`, { endpoint: endpoint || '', deviceId: c.deviceId || '' });
    },
    unregisterPush: () => c.registerPush(''),
  };
}
