/** What the group registry holds of a public room, signed by the room's home server. */
import type { ServerKeys } from './server-record.ts';
import { isSignedText, signText } from './signature.ts';

/** What a stranger sees of the room. */
interface RoomCard {
  name: string;
  description: string;
  members: number;
  type: 'channel' | 'group';
}

export interface GroupRecord extends RoomCard {
  roomId: string;
  domain: string;
  updatedAt: number;
  /** The server's public signing key. */
  ed: string;
  /** Withdraws the room. */
  del: boolean;
}

/** What a correct signature says of a record: whose it is. Everything else may have any type. */
export type VerifiedGroupRecord = Pick<GroupRecord, 'roomId' | 'domain' | 'ed'> & {
  [Name in 'updatedAt' | 'del' | keyof RoomCard]?: unknown;
};

export type GroupDescription = Pick<GroupRecord, 'roomId' | 'domain' | 'del'> & {
  [Name in keyof RoomCard]?: unknown;
} & { updatedAt?: number };

export interface SignedGroupRecord {
  record: GroupRecord;
  sig: string;
}

const NAME_CHARS = 96;
const DESCRIPTION_CHARS = 400;

const cut = (text: unknown, chars: number): string => (typeof text === 'string' ? text.slice(0, chars) : '');

/** Within the bounds of a record, whoever wrote them. */
export function groupRecordFields(card: { [Name in keyof RoomCard]?: unknown }): RoomCard {
  const members = Number(card.members);
  return {
    name: cut(card.name, NAME_CHARS),
    description: cut(card.description, DESCRIPTION_CHARS),
    members: members > 0 && Number.isFinite(members) ? members : 0,
    type: card.type === 'channel' ? 'channel' : 'group',
  };
}

/** The members in the order in which they are signed. One that a received record lacks is missing here as well. */
function signedText(record: VerifiedGroupRecord): string {
  const { roomId, domain, name, description, members, type, updatedAt, ed, del } = record;
  return JSON.stringify({ roomId, domain, name, description, members, type, updatedAt, ed, del: !!del });
}

export function makeGroupRecord(
  { edPriv, edPubHex }: Pick<ServerKeys, 'edPriv' | 'edPubHex'>,
  { roomId, domain, updatedAt = Date.now(), del, ...card }: GroupDescription,
): SignedGroupRecord {
  const record = { roomId, domain, ...groupRecordFields(card), updatedAt, ed: edPubHex, del };
  return { record, sig: signText(edPriv, signedText(record)) };
}

/** Whether the key that the record names has signed it. Never fails. */
export function verifyGroupRecord(record: unknown, sig: unknown): record is VerifiedGroupRecord {
  if (typeof record !== 'object' || record === null || typeof sig !== 'string') return false;
  const { roomId, domain, ed } = record as Partial<Record<keyof GroupRecord, unknown>>;
  if (typeof roomId !== 'string' || typeof domain !== 'string' || typeof ed !== 'string') return false;
  return isSignedText(ed, sig, signedText({ ...record, roomId, domain, ed }));
}
