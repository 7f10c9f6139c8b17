/** The channel between own devices: one key that each derives from the account identity, one envelope for all. */
import { sealJSON } from '@tarvesk/crypto';
import { concatBytes, randomHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { fieldsOf, nonEmpty } from '@tarvesk/wire';
import { mayPassLater } from '../net/outbox.ts';
import { SEND_PATH } from '../net/paths.ts';
import { postEnvelope } from '../net/post-envelope.ts';
import type { Client } from '../types/client.ts';
import type { SyncMembers } from './types.ts';

const TEXTS: ReadonlySet<string> = new Set(['sync-sent', 'sync-edit']);

type Needs = Pick<
  Client,
  | 'userId'
  | 'deviceId'
  | 'identity'
  | '_selfKeyCache'
  | '_selfEnvelope'
  | '_selfKey'
  | '_spOf'
  | '_selfBroadcast'
  | '_selfSync'
  | '_keysMissing'
  | '_post'
  | 'outbox'
>;
type ChannelApi = Pick<SyncMembers, '_selfKey' | '_spOf' | '_selfEnvelope' | '_selfBroadcast' | '_selfSync'>;

export const selfChannel = (c: Needs): ChannelApi => ({
  _selfKey() {
    if (c._selfKeyCache) return c._selfKeyCache;
    const secret = c.identity?.identityKey.priv;
    if (!secret) return null;
    c._selfKeyCache = sha256(concatBytes(utf8(`tarvesk-self-sync-v1:${c.userId}`), secret));
    return c._selfKeyCache;
  },

  _spOf: (peer) => (peer && peer !== c.userId ? { sp: peer } : null),

  _selfEnvelope(obj, extra) {
    // Under keys that stand in for the account's, no other device could open it.
    const key = c.deviceId && !c._keysMissing && c._selfKey();
    if (!c.deviceId || !key) return null;
    return {
      type: 'message',
      kind: 'selfsync',
      msgId: extra?.msgId || obj.msgId || randomHex(8),
      to: c.userId,
      from: c.userId,
      fromDevice: c.deviceId,
      selfsync: sealJSON(key, obj),
      ...c._spOf(extra?.sp),
    };
  },

  async _selfBroadcast(obj, extra) {
    const envelope = c._selfEnvelope(obj, extra);
    if (!envelope) return;
    const about = TEXTS.has(obj.t) ? nonEmpty(fieldsOf('inner' in obj && obj.inner).msgId) : null;
    const request = { path: SEND_PATH, body: envelope, ...(about && { about }) };
    // Ahead of the text that it changes, an edit would be undone by it.
    if (about && obj.t === 'sync-edit' && c.outbox.holds(about)) return c.outbox.add(request);
    try {
      await postEnvelope(c, envelope);
    } catch (error) {
      // Nobody else has the user's own texts. Other changes are done, and their copies are a courtesy.
      if (TEXTS.has(obj.t) && mayPassLater(error)) await c.outbox.add(request);
    }
  },

  _selfSync: (peerId, inner) =>
    c._selfBroadcast({ t: 'sync-sent', to: peerId, inner }, { ...c._spOf(peerId), msgId: inner.msgId }),
});
