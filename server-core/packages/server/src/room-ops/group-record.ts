/** What the group registry holds of a public room, signed by the room's home server. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Sign } from '@tarvesk/crypto/primitives';
import type { ServerIdentity } from '../identity.ts';

interface GroupDescription {
  roomId: string;
  domain: string;
  name?: string | undefined;
  description?: string | undefined;
  members: number;
  type: string;
  updatedAt: number;
  del: boolean;
}

export interface GroupRecord extends GroupDescription {
  name: string;
  description: string;
  type: 'channel' | 'group';
  /** The server's public signing key. */
  ed: string;
}

/** The registry rebuilds the signed text from the record: its members stand in this order. */
export function makeGroupRecord(
  { edPriv, edPubHex }: Pick<ServerIdentity, 'edPriv' | 'edPubHex'>,
  { roomId, domain, name = '', description = '', members, type, updatedAt, del }: GroupDescription,
): { record: GroupRecord; sig: string } {
  const record: GroupRecord = {
    roomId,
    domain,
    name: name.slice(0, 96),
    description: description.slice(0, 400),
    members,
    type: type === 'channel' ? 'channel' : 'group',
    updatedAt,
    ed: edPubHex,
    del,
  };
  return { record, sig: bytesToHex(ed25519Sign(edPriv, utf8(JSON.stringify(record)))) };
}
