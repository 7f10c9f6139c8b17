/** Who may write to, call and see the user. The homeserver keeps the record and applies it. */
import { CLIENT, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { withChanges } from '../sync/with-changes.ts';
import type { Client } from '../types/client.ts';
import type { Account } from './types.ts';

export interface PrivacyMembers {
  getPrivacy(): Promise<Fields>;
  /** Changes what differs from the record that was got or set last. Resolves with the record as the homeserver has understood it. */
  setPrivacy(privacy: Fields): Promise<Fields>;
}

const PATH = `${CLIENT}privacy`;
const OPEN = () => ({ blocked: [], groups: 'all', groupsAllow: [], calls: 'all', callsAllow: [] });

export function privacy(c: Client): PrivacyMembers & { account: Pick<Account, 'readPrivacy'> } {
  /** As the host knows it: what it gives back says by its difference what the user has changed. */
  let known: Fields | null = null;

  return {
    async getPrivacy() {
      const record = await c.account.readPrivacy();
      known = structuredClone(record);
      return record;
    },

    async setPrivacy(wanted) {
      // Another device may have blocked somebody since.
      const privacy = known ? withChanges(await c.account.readPrivacy(), known, wanted) : wanted;
      const reply = await c._post(PATH, { privacy });
      const record = isFields(reply.privacy) ? reply.privacy : fieldsOf(privacy);
      c.media.notePrivacy(record);
      known = structuredClone(record);
      return fieldsOf(reply.privacy);
    },

    account: {
      async readPrivacy() {
        const reply = await c._get(PATH);
        const record = isFields(reply.privacy) ? reply.privacy : OPEN();
        c.media.notePrivacy(record);
        return record;
      },
    },
  };
}
