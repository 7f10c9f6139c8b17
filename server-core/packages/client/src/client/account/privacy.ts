/** Who may write to, call and see the user. The homeserver keeps the record and applies it. */
import { CLIENT, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';

export interface PrivacyMembers {
  getPrivacy(): Promise<Fields>;
  /** Resolves with the record as the homeserver has understood it. */
  setPrivacy(privacy: Fields): Promise<Fields>;
}

const PATH = `${CLIENT}privacy`;
const OPEN = () => ({ blocked: [], groups: 'all', groupsAllow: [], calls: 'all', callsAllow: [] });

export const privacy = (c: Pick<Client, '_get' | '_post' | 'media'>): PrivacyMembers => ({
  async getPrivacy() {
    const reply = await c._get(PATH);
    const record = isFields(reply.privacy) ? reply.privacy : OPEN();
    c.media.notePrivacy(record);
    return record;
  },

  async setPrivacy(wanted) {
    const reply = await c._post(PATH, { privacy: wanted });
    c.media.notePrivacy(isFields(reply.privacy) ? reply.privacy : wanted);
    return fieldsOf(reply.privacy);
  },
});
