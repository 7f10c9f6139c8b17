/**
 * The channel between the user's own devices. Each of them derives the same key from the account's identity, and one envelope
 * serves all.
 */
import { openJSON, sealJSON } from '@tarvesk/crypto';
import { concatBytes, randomHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { fieldsOf, isFields, nonEmpty, textOr } from '@tarvesk/wire';
import { formerIdentityKeys } from '../account/former-keys.ts';
import { boundTo } from '../inbound/binding.ts';
import { SEND_PATH } from '../net/paths.ts';
import { postEnvelope } from '../net/post-envelope.ts';
import type { Client } from '../types/client.ts';
import type { SelfObject } from '../types/self-object.ts';
import type { OwnDeviceSync } from './types.ts';

/** Objects that are sent until the homeserver has them. Other devices learn of these things in no other way. */
const REPEATED: ReadonlySet<string> = new Set([
  'sync-sent',
  'sync-edit',
  'sync-pin',
  'sync-reaction',
  'sync-receipt',
  'call-taken',
  // Devices on which the user signs in later find the newest keys of contacts only in these notes.
  'ek-peer',
]);

/** The id of the message that the object is about. */
function messageOf(obj: SelfObject): string | null {
  const { msgId, target } = fieldsOf('inner' in obj && obj.inner);
  return REPEATED.has(obj.t) ? (nonEmpty(msgId) ?? nonEmpty(target)) : null;
}

const selfKey = (userId: string, identityKey: Uint8Array): Uint8Array =>
  sha256(concatBytes(utf8(`tarvesk-self-sync-v1:${userId}`), identityKey));

type ChannelApi = Pick<OwnDeviceSync, 'key' | 'open' | 'spOf' | 'envelope' | 'broadcast' | 'copySent'>;

export const selfChannel = (c: Client): ChannelApi => ({
  key() {
    const secret = c.identity?.identityKey.priv;
    return secret ? selfKey(c.userId, secret) : null;
  },

  open(sealed) {
    const former = formerIdentityKeys(c).map((key) => selfKey(c.userId, key));
    for (const key of [c.sync.key(), ...former]) {
      try {
        const opened = key && openJSON(key, textOr(sealed, ''));
        if (isFields(opened)) return opened;
      } catch {
        // This key doesn't open the object. The next one is tried.
      }
    }
    return null;
  },

  spOf: (peer) => (peer && peer !== c.userId ? { sp: peer } : null),

  envelope(obj, extra) {
    // While the account's own keys are missing, this device uses others in their place. The user's other devices could
    // open nothing that is sealed with those.
    const key = c.deviceId && !c._keysMissing && c.sync.key();
    if (!c.deviceId || !key) return null;
    const msgId = extra?.msgId || obj.msgId || randomHex(8);
    return {
      type: 'message',
      kind: 'selfsync',
      msgId,
      to: c.userId,
      from: c.userId,
      fromDevice: c.deviceId,
      selfsync: sealJSON(key, boundTo(obj, { id: msgId })),
      ...(extra?.roomId ? { roomId: extra.roomId } : c.sync.spOf(extra?.sp)),
    };
  },

  async broadcast(change, extra) {
    const obj = c.sync.changes.stamp(change);
    const envelope = c.sync.envelope(obj, extra);
    if (!envelope) return;
    const about = messageOf(obj);
    const request = { path: SEND_PATH, body: envelope, ...(about && { about }) };
    // While a message waits in the outbox, its edits and pins wait behind it. An edit that came first would be undone by the
    // message.
    if (about && obj.t !== 'sync-sent' && c.net.outbox.holds(about)) return c.net.outbox.add(request);
    try {
      await postEnvelope(c, envelope);
    } catch (error) {
      if (!c.net.mayPassLater(error)) return;
      const setting = c.sync.changes.waiting(obj);
      if (setting || REPEATED.has(obj.t)) await c.net.outbox.add({ ...request, ...setting });
    }
  },

  copySent: (peerId, inner, noted) =>
    c.sync.broadcast(
      { t: 'sync-sent', to: peerId, inner, ...noted },
      { ...c.sync.spOf(peerId), msgId: inner.msgId },
    ),
});
