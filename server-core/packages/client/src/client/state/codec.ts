/** Writes and reads the saved state. No other module knows its form. */
import { AppError, withoutSlash } from '@tarvesk/basics';
import { bytesToHex, hexToBytesStrict } from '@tarvesk/crypto';
import type { AccountSecret } from '../account/types.ts';
import { loadContacts, saveContacts } from '../devices/contacts/saved.ts';
import type { Client } from '../types/client.ts';
import type { AccountOptions } from '../types/host.ts';
import type { DeviceIdentity, DhPair, HexPair, PgpKeyPair, PreKeyState, PreKeys } from '../types/keys.ts';
import type { ClientState, SavedDevice, SavedPrivateState } from '../types/state.ts';
import {
  MEMBER_NAMES,
  type SavedField,
  type SavedFieldsState,
  type SavedMembers,
  savedFields,
} from './saved-fields.ts';

const pairToHex = ({ priv, pub }: DhPair): HexPair => ({
  priv: bytesToHex(priv),
  pub: bytesToHex(pub),
});

const pairFromHex = ({ priv, pub }: HexPair): DhPair => ({
  priv: hexToBytesStrict(priv),
  pub: hexToBytesStrict(pub),
});

const savePrivateState = ({ signedPreKey, oneTimePreKeys }: PreKeyState): SavedPrivateState => ({
  signedPreKey: pairToHex(signedPreKey),
  oneTimePreKeys: oneTimePreKeys.map((key) => ({ id: key.id, ...pairToHex(key) })),
});

/** The saved form of a set of keys. The account has one, and so has each of its devices. */
export const saveKeys = ({ identityKey }: DeviceIdentity, { publicBundle, privateState }: PreKeys) => ({
  identityKey: pairToHex(identityKey),
  publicBundle,
  privateState: savePrivateState(privateState),
});

const loadPrivateState = ({ signedPreKey, oneTimePreKeys }: SavedPrivateState): PreKeyState => ({
  signedPreKey: pairFromHex(signedPreKey),
  oneTimePreKeys: oneTimePreKeys.map((key) => ({ id: key.id, ...pairFromHex(key) })),
});

/** Reads the saved keys of this device. `pgp` is the account's OpenPGP key pair, which all its devices share. */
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

export function loadAccount(c: Client, secret: AccountSecret): void {
  const { deviceIdentity, devicePreKeys } = deserializeDevice(secret, secret.pgp, c.name, c.userId);
  c.identity = { ...deviceIdentity, fingerprint: secret.fingerprint };
  c.preKeys = devicePreKeys;
}

const saveDevice = ({ deviceIdentity, devicePreKeys }: Client): SavedDevice | null =>
  deviceIdentity && devicePreKeys && saveKeys(deviceIdentity, devicePreKeys);

interface Row extends SavedField<unknown, unknown> {
  state: string;
  member: string;
}

const rows: Row[] = Object.entries<SavedField<unknown, unknown>>(savedFields).map(([state, row]) => ({
  ...row,
  state,
  member: Object.entries(MEMBER_NAMES).find(([name]) => name === state)?.[1] ?? state,
}));

/** Sets all members of the client that are saved. The table of saved fields has the type of each. */
function setMembers(c: object, newValue: (row: Row) => unknown): void {
  for (const row of rows) Reflect.set(c, row.member, newValue(row));
}

export const firstValues = (options: AccountOptions): SavedMembers =>
  Object.fromEntries(rows.map(({ member, first }) => [member, first(options)])) as unknown as SavedMembers;

function saveFields(c: Client): SavedFieldsState {
  const saved = rows.map(({ state, member, save }) => {
    const value: unknown = Reflect.get(c, member);
    return [state, save ? save(value) : value];
  });
  return Object.fromEntries(saved.filter(([, value]) => value !== undefined));
}

function loadField({ state: name, first, load }: Row, state: ClientState): unknown {
  const saved: unknown = Reflect.get(state, name);
  return load ? load(saved, first(state)) : (saved ?? first(state));
}

export const serializeState = (c: Client): ClientState => ({
  v: 1,
  ...saveFields(c),
  ...saveContacts(c),
  ...c.delivery.position.saved(),
  ...c.rooms.keys.saved(),
  ek: c.epoch.serialize(),
  ...c.account.exportSecret(),
  deviceId: c.deviceId,
  device: saveDevice(c),
});

/** Restores a client object. States of earlier versions may lack any field but the account's keys. */
export function restoreState(c: Client, state: ClientState): void {
  const { pgp } = state;
  if (!pgp?.privateKey || !pgp.publicKey)
    throw new AppError('В сохранённом состоянии нет ключей аккаунта', { code: 'keys-missing' });
  setMembers(c, (row) => loadField(row, state));
  c.contacts = loadContacts(state);
  // Earlier versions saved the chosen node's address as `baseUrl`, and the home address as `homeBase`.
  if (state.serverChoice && state.homeBase) c.homeBase = withoutSlash(state.homeBase);
  if (state.deviceId) c.deviceId = state.deviceId;
  c.delivery.position.restore(state);
  c.epoch.load(state.ek);
  c.rooms.keys.load(state);

  loadAccount(c, state);
  if (state.device) Object.assign(c, deserializeDevice(state.device, pgp, c.name, c.userId));
}

/** Takes sessions, keys and reading positions into a new login, from an older state of the account on the same machine. */
function adopt(c: Client, state: ClientState): void {
  setMembers(c, (row) => {
    const own: unknown = Reflect.get(c, row.member);
    return row.adopt ? row.adopt(own, loadField(row, state)) : own;
  });
  c.account.adoptKeys(state);
  if (state.device && !c.deviceIdentity && c.identity) {
    Object.assign(c, deserializeDevice(state.device, c.identity.pgp, c.name, c.userId));
    c.deviceId ??= state.deviceId;
  }
  c.delivery.position.adopt(state);
  c.epoch.load(state.ek);
  c.rooms.keys.load(state);
  c.devices.adopt(state);
}

export function adoptSessionsFrom(c: Client, state: ClientState | null | undefined): boolean {
  if (!state || state.userId !== c.userId) return false;
  try {
    adopt(c, state);
    return true;
  } catch {
    // If the older state is damaged, the new login goes on with what was taken over until then.
    return false;
  }
}
