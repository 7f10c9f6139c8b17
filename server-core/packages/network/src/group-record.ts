/** A public room's entry in the group registry, signed by the room's homeserver. */
import type { ServerKeys } from './server-record.ts';
import { isSignedText, signText } from './signature.ts';

/** The part of the entry that people see when they search for rooms. */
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
  /** The homeserver's public signing key. */
  ed: string;
  /** True takes the room out of the registry. */
  del: boolean;
}

/** An entry whose signature is right. That proves only who wrote it: the other fields may have any type. */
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

/** Cuts a room's name and description to the length that the registry takes, and replaces values of a wrong type. */
export function groupRecordFields(card: { [Name in keyof RoomCard]?: unknown }): RoomCard {
  const members = Number(card.members);
  return {
    name: cut(card.name, NAME_CHARS),
    description: cut(card.description, DESCRIPTION_CHARS),
    members: members > 0 && Number.isFinite(members) ? members : 0,
    type: card.type === 'channel' ? 'channel' : 'group',
  };
}

/** The text under the signature: the entry's fields in this order. A field that a received entry lacks is left out. */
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

/** Whether the entry is signed with the key that it names. Never throws. */
export function verifyGroupRecord(record: unknown, sig: unknown): record is VerifiedGroupRecord {
  if (typeof record !== 'object' || record === null || typeof sig !== 'string') return false;
  const { roomId, domain, ed } = record as Partial<Record<keyof GroupRecord, unknown>>;
  if (typeof roomId !== 'string' || typeof domain !== 'string' || typeof ed !== 'string') return false;
  return isSignedText(ed, sig, signedText({ ...record, roomId, domain, ed }));
}
