/** One ratchet session for each device address of a peer. */
import { AppError } from '@tarvesk/basics';
import { hasSignedIdentity, type PublicBundle, serializeMessage, startSession } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import type { Messages } from './types.ts';

const CLAIM = 'claimed:';

/** Marks the key of a received handshake in `_peerIdk`, until the peer's published keys have confirmed it. */
export const claimOf = (identityKey: string): string => CLAIM + identityKey;
/** The address of a device, or of an account without devices. Sessions and handed-out keys are kept by it. */
export const addressOf = (userId: string, deviceId?: string | null): string =>
  deviceId ? `${userId}|${deviceId}` : userId;
/** The user id in the address of a device. */
export const userAt = (addr: string): string => addr.split('|')[0] ?? '';
export const isClaim = (known: string | undefined): boolean => known?.startsWith(CLAIM) ?? false;

/** A device may miss this many messages of a session before the first one that it reads. */
const MAX_SKIPPED = 1000;

export function sessions(c: Client) {
  const bundleOf = (userId: string): Promise<PublicBundle | null> => c.fetchBundle(userId).catch(() => null);

  /** Whether this is the device's own address. A session with itself can't read what it wrote: each copy starts one. */
  const isOwnAddress = (addr: string): boolean => addr === addressOf(c.userId, c.deviceId);

  /**
   * Whether a session with an account without devices has to start anew. Its first device may begin to read at any
   * message, but can't skip more than `MAX_SKIPPED`.
   */
  const isTooLong = (addr: string): boolean =>
    userAt(addr) === addr && c.pendingHandshake.has(addr) && (c.sessions.get(addr)?.Ns ?? 0) > MAX_SKIPPED;

  const canSend = (addr: string): boolean =>
    Boolean(c.sessions.get(addr)?.CKs) && !isOwnAddress(addr) && !isTooLong(addr);

  function leadsTo(addr: string, identityKey: string): boolean {
    const known = c._peerIdk[addr];
    return canSend(addr) && (!known || known === identityKey);
  }

  /**
   * Whether the peer's root key has signed the key of a received handshake. Else a homeserver could begin sessions in
   * the peer's name. A peer's device that didn't know this account's devices has used the key of its own account.
   */
  async function isGenuine(addr: string, userId: string, bundle: PublicBundle): Promise<boolean> {
    const known = c._peerIdk[addr];
    if (!isClaim(known) || !canSend(addr)) return false;
    const names = ({ identityKey }: PublicBundle) => claimOf(identityKey) === known;
    const voucher = names(bundle) ? bundle : await bundleOf(userId);
    if (!voucher || !names(voucher) || !(await hasSignedIdentity(voucher))) return false;
    return c._peerIdk[addr] === known;
  }

  return {
    async ensureSession(userId, deviceId, given) {
      const addr = addressOf(userId, deviceId);
      const bundle = given ?? (await bundleOf(userId));
      if (!bundle) {
        if (isClaim(c._peerIdk[addr]))
          throw new AppError(`Ключ ${addr} не подтверждён`, { code: 'untrusted' });
        return;
      }
      const { identityKey } = bundle;
      if (leadsTo(addr, identityKey) || (await isGenuine(addr, userId, bundle))) {
        c._peerIdk[addr] = identityKey;
        return;
      }
      const identity = (deviceId && c.deviceIdentity) || c.identity;
      if (!identity) return;
      const { ratchet, handshake } = await startSession(identity, bundle);
      // Another message may have begun a session meanwhile.
      if (leadsTo(addr, identityKey) || !c.devices.isRootOf(userId, bundle.pgpPublicKey)) return;
      c.sessions.set(addr, ratchet);
      c.pendingHandshake.set(addr, handshake);
      c._peerIdk[addr] = identityKey;
    },

    encrypt(addr, plaintext) {
      const session = c.sessions.get(addr);
      if (!session) throw new AppError(`Нет сессии с ${addr}`, { code: 'no-device' });
      const handshake = c.pendingHandshake.get(addr);
      return {
        type: 'message',
        payload: serializeMessage(session.encrypt(plaintext)),
        ...(handshake && { handshake }),
      };
    },
  } satisfies Partial<Messages>;
}
