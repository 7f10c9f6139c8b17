/**
 * Reads what the homeserver sends, and gives it a type that all other code can rely on. A malformed object is refused
 * as a whole. If only the bad part were left out, other code would take it for missing.
 */
import { type Fields, idIn, isFields, isRoomId, isUserId, listOf, numberOr } from '@tarvesk/wire';
import type { Device } from './devices/types.ts';
import type { FeedRow, ReceivedEnvelope } from './types/envelope.ts';
import type { DeviceBundle, PublicBundle } from './types/keys.ts';
import type { DeviceManifest } from './types/state.ts';

type Test = (value: unknown) => boolean;

const isText = (value: unknown): value is string => typeof value === 'string';
/** Whether homeservers accept the id: they refuse a long one, and with it all other receipts in the same request. */
const isId: Test = (value) => idIn(value) !== null;
/** An older homeserver doesn't tell who has deleted a message, but names the domain of the recipient's homeserver. */
const isDomain: Test = (value) => isText(value) && isUserId(`x:${value}`);
const isName: Test = (value) => isUserId(value) || isRoomId(value) || isDomain(value);

/** Whether each member that is there passes its test. An empty text counts as missing. */
const fits = (value: Fields, tests: readonly [string, Test][]): boolean =>
  tests.every(([name, test]) => (value[name] ?? '') === '' || test(value[name]));

/** The users and rooms that a frame or a record of a queue may name. */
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

/**
 * Whether the object has at most `max` characters, counted roughly. To write the JSON of each text would slow down a long
 * backlog.
 */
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
/** The most characters of an envelope beside its sealed text. A share of two hundred epoch keys takes half of it. */
const MAX_ABOUT = 128 * 1024;

const isEnvelope = (value: unknown): value is ReceivedEnvelope =>
  isFields(value) && isUserId(value.from) && fits(value, ROUTING) && isShort(value, MAX_ABOUT, SEALED);

export const feedRows = (messages: unknown): FeedRow[] =>
  listOf(messages).flatMap((row) =>
    isFields(row) && isEnvelope(row.envelope)
      ? [{ envelope: row.envelope, seq: numberOr(row.seq, 0), at: numberOr(row.at, null) }]
      : [],
  );

/**
 * The most characters of a user's keys or device list. Those of many people are saved with each state, and honest ones have
 * two thousand.
 */
const MAX_SAVED = 20 * 1024;

const KEYS = ['pgpPublicKey', 'identityKey', 'signedPreKey', 'signedPreKeySignature'];
const MORE_KEYS = Object.entries({
  identityKeySignature: isText,
  caps: Array.isArray,
  oneTimePreKeys: Array.isArray,
});

/** Reads the keys of an account or a device. The caller has to check their signatures. */
export const readBundle = (value: unknown): PublicBundle | null =>
  isFields(value) &&
  KEYS.every((name) => isText(value[name]) && value[name]) &&
  fits(value, MORE_KEYS) &&
  isShort(value, MAX_SAVED, ['oneTimePreKeys'])
    ? (value as unknown as PublicBundle)
    : null;

/** A device id has no comma: commas stand between the ids of a signed list. */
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
