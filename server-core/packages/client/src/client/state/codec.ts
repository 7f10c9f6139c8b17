/** The one writer and reader of the saved state. */
import { bytesToHex, hexToBytesStrict, RatchetSession } from '@tarvesk/crypto';
import { isRecord, textOr } from '../../util/read.ts';
import type { Client } from '../types/client.ts';
import type { DeviceIdentity, DhPair, HexPair, PgpKeyPair, PreKeyState, PreKeys } from '../types/keys.ts';
import type { ClientState, SavedDevice, SavedPrivateState } from '../types/state.ts';
import { SEEN_MAX } from './seen.ts';

const FORGET_MAX = 20_000;

export const pairToHex = ({ priv, pub }: DhPair): HexPair => ({
  priv: bytesToHex(priv),
  pub: bytesToHex(pub),
});

export const pairFromHex = ({ priv, pub }: HexPair): DhPair => ({
  priv: hexToBytesStrict(priv),
  pub: hexToBytesStrict(pub),
});

export const savePrivateState = ({ signedPreKey, oneTimePreKeys }: PreKeyState): SavedPrivateState => ({
  signedPreKey: pairToHex(signedPreKey),
  oneTimePreKeys: oneTimePreKeys.map((key) => ({ id: key.id, ...pairToHex(key) })),
});

export const loadPrivateState = ({ signedPreKey, oneTimePreKeys }: SavedPrivateState): PreKeyState => ({
  signedPreKey: pairFromHex(signedPreKey),
  oneTimePreKeys: oneTimePreKeys.map((key) => ({ id: key.id, ...pairFromHex(key) })),
});

/** The device's own keys under the account's OpenPGP key. */
export const deserializeDevice = (
  device: SavedDevice,
  pgp: PgpKeyPair,
  name: string,
  userId: string,
): { deviceIdentity: DeviceIdentity; devicePreKeys: PreKeys } => ({
  deviceIdentity: { name, userId, pgp, identityKey: pairFromHex(device.identityKey) },
  devicePreKeys: {
    publicBundle: device.publicBundle,
    privateState: loadPrivateState(device.privateState),
  },
});

const saveDevice = ({ deviceIdentity, devicePreKeys }: Client): SavedDevice | null =>
  deviceIdentity &&
  devicePreKeys && {
    identityKey: pairToHex(deviceIdentity.identityKey),
    publicBundle: devicePreKeys.publicBundle,
    privateState: savePrivateState(devicePreKeys.privateState),
  };

/** While the host's storage decides what is acknowledged, rows above `ackSeq` must be read again after a crash. */
function storedCursor({ cursor, ackSeq, deviceId, persistHook }: Client): number {
  return deviceId && persistHook ? Math.min(cursor, ackSeq ?? 0) : cursor;
}

export function serializeState(c: Client): ClientState {
  const { identity, preKeys } = c;
  if (!identity || !preKeys) throw new Error('Нет ключей аккаунта: состояние сохранять рано');
  return {
    v: 1,
    name: c.name,
    userId: c.userId,
    baseUrl: c.baseUrl,
    bankBase: c.bankBase,
    homeBase: c.homeBase || c.baseUrl,
    serverChoice: c.serverChoice,
    token: c.token,
    isAdmin: c.isAdmin,
    relayUrl: c.relayUrl,
    cursor: storedCursor(c),
    verified: c.verified,
    pins: c.pins,
    devMan: c._devMan,
    authV: c.authV ?? null,
    channelKeys: c.channelKeys,
    gkRooms: [...c._gkRooms],
    authorKey: c._ak,
    peerIdk: c._peerIdk,
    ackSeq: c.ackSeq,
    seen: c.seen.slice(-SEEN_MAX),
    qack: c.qack,
    ek: c._ekSerialize(),
    purged: c.purged,
    dmRetention: c.dmRetention,
    mediaPriv: c.mediaPriv,
    favChunks: c.favChunks,
    forgetQ: c.forgetQ.slice(0, FORGET_MAX),
    pendingHandshake: Object.fromEntries(c.pendingHandshake),
    pgp: identity.pgp,
    fingerprint: identity.fingerprint,
    identityKey: pairToHex(identity.identityKey),
    publicBundle: preKeys.publicBundle,
    privateState: savePrivateState(preKeys.privateState),
    deviceId: c.deviceId,
    device: saveDevice(c),
    sessions: Object.fromEntries(Array.from(c.sessions, ([addr, session]) => [addr, session.serialize()])),
    ...(c._keysMissing && { keysMissing: true }),
  };
}

const objectOr = <T>(value: T | null | undefined, fallback: T): T => (isRecord(value) ? value : fallback);
const listOr = <T>(value: T[] | null | undefined): T[] => (Array.isArray(value) ? value : []);

/** Fills a new object. States of earlier versions may lack any field but the account's keys. */
export function restoreState(c: Client, state: ClientState): void {
  const { name, userId, pgp } = state;
  c.homeBase = state.homeBase || state.baseUrl;
  if (state.serverChoice) c.selectServer(state.serverChoice);
  c.token = state.token ?? null;
  c.isAdmin = state.isAdmin ?? false;
  c.relayUrl = state.relayUrl ?? null;
  c.verified = state.verified ?? {};
  c.pins = state.pins ?? {};
  c._devMan = state.devMan ?? {};
  if (state.authV) c.authV = state.authV;
  if (state.keysMissing) c._keysMissing = true;
  c.channelKeys = state.channelKeys ?? {};
  c._gkRooms = new Set(listOr(state.gkRooms));
  c._ak = state.authorKey?.priv && state.authorKey.cert ? state.authorKey : null;
  c._peerIdk = state.peerIdk ?? {};
  c.purged = objectOr(state.purged, {});
  c.dmRetention = objectOr(state.dmRetention, {});
  c.mediaPriv = objectOr(state.mediaPriv, null);
  c.favChunks = listOr(state.favChunks);
  c.forgetQ = listOr(state.forgetQ).slice(0, FORGET_MAX);

  const cursor = state.cursor ?? 0;
  c.ackSeq = typeof state.ackSeq === 'number' ? state.ackSeq : cursor;
  c.cursor = state.deviceId ? Math.min(cursor, c.ackSeq) : cursor;
  c.qack = objectOr(state.qack, {});
  addSeen(c, state.seen);
  c._ekLoad(state.ek);

  c.identity = {
    name,
    userId,
    pgp,
    fingerprint: state.fingerprint,
    identityKey: pairFromHex(state.identityKey),
  };
  c.preKeys = { publicBundle: state.publicBundle, privateState: loadPrivateState(state.privateState) };
  if (state.deviceId) c.deviceId = state.deviceId;
  if (state.device) Object.assign(c, deserializeDevice(state.device, pgp, name, userId));
  c.sessions = loadSessions(state.sessions);
  c.pendingHandshake = new Map(Object.entries(state.pendingHandshake ?? {}));
}

export const loadSessions = (saved: ClientState['sessions'] | undefined): Map<string, RatchetSession> =>
  new Map(Object.entries(saved ?? {}).map(([addr, session]) => [addr, RatchetSession.fromJSON(session)]));

export function addSeen(c: Pick<Client, 'seen' | '_seenSet'>, keys: readonly unknown[] | undefined): void {
  for (const key of keys ?? []) {
    const text = textOr(key, null);
    if (text === null || c._seenSet.has(text)) continue;
    c._seenSet.add(text);
    c.seen.push(text);
  }
}
