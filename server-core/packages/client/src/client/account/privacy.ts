/** Who may write to, call and see the user. The homeserver keeps the record and applies it. */
import { fedHash } from '@tarvesk/network';
import { CLIENT, type Fields, fieldsOf, isFields, numberOr } from '@tarvesk/wire';
import { untilUnchanged } from '../net/until-unchanged.ts';
import { hostRecord } from '../sync/host-record.ts';
import type { Client } from '../types/client.ts';
import type { Account } from './types.ts';

export interface PrivacyMembers {
  getPrivacy(): Promise<Fields>;
  /** Changes what differs from the record that the caller had got. Resolves with the record as the homeserver has understood it. */
  setPrivacy(privacy: Fields): Promise<Fields>;
}

const PATH = `${CLIENT}privacy`;
const OPEN = () => ({ blocked: [], groups: 'all', groupsAllow: [], calls: 'all', callsAllow: [] });

export function privacy(c: Client): PrivacyMembers & { account: Pick<Account, 'readPrivacy'> } {
  const hostPrivacy = hostRecord(null);

  function note({ privacy, at }: Fields, otherwise: Fields): Fields {
    const record = isFields(privacy) ? privacy : otherwise;
    c.privacy = { record, at: numberOr(at, 0) };
    c.delivery.track({});
    return record;
  }

  return {
    getPrivacy: async () => fieldsOf(await hostPrivacy.get(c.account.readPrivacy)),

    setPrivacy: (wanted) =>
      hostPrivacy.put(wanted, (change) =>
        untilUnchanged(async () => {
          const stored = await c.account.readPrivacy();
          const privacy = change(stored);
          return note(await c._post(PATH, { privacy, replaces: fedHash(stored) }), privacy);
        }),
      ),

    account: {
      async readPrivacy() {
        const { privacy: known } = c;
        const reply = await c._get(PATH);
        // An answer without it doesn't say that nobody is blocked.
        if (!isFields(reply.privacy)) return known?.record ?? OPEN();
        if (!known || known.at <= numberOr(reply.at, known.at)) return note(reply, reply.privacy);
        // The homeserver was restored from an older copy, and lets in again whom the user has blocked since.
        const again = { privacy: known.record, replaces: fedHash(reply.privacy), madeAt: known.at };
        return note(await c._post(PATH, again), known.record);
      },
    },
  };
}
