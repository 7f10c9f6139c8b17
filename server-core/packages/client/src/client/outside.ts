/**
 * Reads what the homeserver says and somebody relies on: each form here alone, into the type that all others use. What is
 * malformed is refused as a whole, since one place may take it for missing and the next for checked.
 */
import { type Fields, idIn, isFields, isRoomId, isUserId, listOf, numberOr } from '@tarvesk/wire';
import type { Device } from './devices/types.ts';
import type { FeedRow, ReceivedEnvelope } from './types/envelope.ts';
import type { DeviceBundle, PublicBundle } from './types/keys.ts';
import type { DeviceManifest } from './types/state.ts';

type Test = (value: unknown) => boolean;

const isText = (value: unknown): value is string => typeof value === 'string';
/** Homeservers take no longer one: a receipt that names it would be refused with all others in it. */
const isId: Test = (value) => idIn(value) !== null;
/** A homeserver that isn't updated doesn't say who deletes: the recipient's names its domain. */
const isDomain: Test = (value) => isText(value) && isUserId(`x:${value}`);
const isName: Test = (value) => isUserId(value) || isRoomId(value) || isDomain(value);

/** Each member that is there passes its test; an empty text counts as none. */
const fits = (value: Fields, tests: readonly [string, Test][]): boolean =>
  tests.every(([name, test]) => (value[name] ?? '') === '' || test(value[name]));

/** Whom and what a frame or a record of a queue is about. */
const NAMES = Object.entries({ roomId: isRoomId, from: isUserId, userId: isUserId, peer: isName });

export const isAboutSomebody = (record: Fields): boolean => fits(record, NAMES);

const USED_KEY = Object.entries({ usedOtk: isText });
const isHandshake: Test = (value) =>
  isFields(value) && isText(value.identityKey) && isText(value.ephemeralKey) && fits(value, USED_KEY);

const ROUTING = Object.entries({
  to: isUserId,
  roomId: isRoomId,
  fromDevice: isText,
  login: isText,
  toDevice: isText,
  msgId: isId,
  sp: isText,
  kind: isText,
  selfsync: isText,
  handshake: isHandshake,
});

/** In about the characters of its JSON, which isn't written for each text of a long backlog. */
function isShort(value: Fields, max: number, beside: readonly string[] = []): boolean {
  let length = 0;
  for (const name in value) {
    const item = value[name];
    length += name.length;
    if (beside.includes(name)) continue;
    if (isText(item)) length += item.length;
    else if (typeof item === 'object') length += JSON.stringify(item).length;
  }
  return length <= max;
}

const SEALED = ['payload', 'selfsync'];
/** All but the text itself. Two hundred epoch keys take half of it. */
const MAX_ABOUT = 128 * 1024;

const isEnvelope = (value: unknown): value is ReceivedEnvelope =>
  isFields(value) && isUserId(value.from) && fits(value, ROUTING) && isShort(value, MAX_ABOUT, SEALED);

export const feedRows = (messages: unknown): FeedRow[] =>
  listOf(messages).flatMap((row) =>
    isFields(row) && isEnvelope(row.envelope)
      ? [{ envelope: row.envelope, seq: numberOr(row.seq, 0), at: numberOr(row.at, null) }]
      : [],
  );

/** Keys and device lists of many people are saved with each state. Honest ones take two kilobytes. */
const MAX_SAVED = 20 * 1024;

const KEYS = ['pgpPublicKey', 'identityKey', 'signedPreKey', 'signedPreKeySignature'];
const MORE_KEYS = Object.entries({
  identityKeySignature: isText,
  caps: Array.isArray,
  oneTimePreKeys: Array.isArray,
});

/** The keys of an account or of a device. Whether they are signed is for its user to test. */
export const readBundle = (value: unknown): PublicBundle | null =>
  isFields(value) &&
  KEYS.every((name) => isText(value[name]) && value[name]) &&
  fits(value, MORE_KEYS) &&
  isShort(value, MAX_SAVED, ['oneTimePreKeys'])
    ? (value as unknown as PublicBundle)
    : null;

/** Lists are signed with commas between the ids. */
const isDeviceId = (value: unknown): value is string => idIn(value)?.includes(',') === false;

export const readDevices = (devices: unknown): Device[] =>
  listOf(devices).flatMap((row) => {
    if (!isFields(row) || !isDeviceId(row.deviceId)) return [];
    const bundle = readBundle(row.bundle);
    return bundle ? [{ deviceId: row.deviceId, bundle: bundle as DeviceBundle }] : [];
  });

export function readManifest(value: unknown): DeviceManifest | null {
  if (!isFields(value)) return null;
  const { ts, ids, sig } = value;
  const isList = Array.isArray(ids) && ids.every(isDeviceId);
  return isList && Number.isSafeInteger(ts) && isText(sig) && sig && isShort({ ids, sig }, MAX_SAVED)
    ? { ts: Number(ts), ids: [...ids].sort(), sig }
    : null;
}
