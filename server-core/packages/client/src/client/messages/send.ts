/** Posts the envelopes of one message and tells what became of them. */
import { SEND_PATH } from '../net/paths.ts';
import { RequestError } from '../net/request-error.ts';
import type { MessagesApi, SendOptions, SendResult } from '../types/api-messages.ts';
import type { Client } from '../types/client.ts';
import type { Envelope } from '../types/envelope.ts';
import type { LinkPreviewCard, TextInner } from '../types/inner.ts';
import { goneError, isGoneCode } from './peer-state.ts';
import { fwdRef, replyRef } from './references.ts';

function textInner(body: string, preview: unknown, options: SendOptions | null): TextInner {
  const rt = replyRef(options?.reply ?? null);
  const fw = fwdRef(options?.fwd ?? null);
  return {
    t: 'text',
    body,
    ...(preview ? { preview: preview as LinkPreviewCard } : {}),
    ...(options?.silent && { silent: true }),
    ...(rt && { rt }),
    ...(fw && { fw }),
  };
}

/** The host keeps the message queued and repeats it with the same id. */
const notSent = ({ unreachable }: SendResult): Error =>
  unreachable
    ? Object.assign(new Error('Сервер получателя недоступен'), { code: 'server-unreachable' })
    : new Error('offline');

type Needs = Pick<
  Client,
  'userId' | '_post' | '_envelopesFor' | '_sendWrapped' | '_selfSync' | 'peerState' | '_peerStateSet'
>;
type SendApi = Pick<MessagesApi, '_sendWrapped' | 'send' | 'sendTextWithId'>;

export function sending(c: Needs): SendApi {
  async function postEach(envs: readonly Envelope[], result: SendResult): Promise<void> {
    for (const envelope of envs) {
      try {
        const reply = await c._post(SEND_PATH, envelope);
        if (reply.delivered) result.delivered = true;
        if (reply.queued) result.queued = true;
        if (reply.stale) result.stale = true;
      } catch (error) {
        // Any other refusal concerns this one copy.
        if (!(error instanceof RequestError) || !isGoneCode(error.code)) continue;
        const { code, deletedAt = null, diedOn = null } = error;
        Object.assign(result, { gone: code, deletedAt, diedOn });
        return;
      }
    }
  }

  /** Nothing could be encrypted for the peer: its state tells why. */
  async function explainSilence(peerId: string, result: SendResult): Promise<void> {
    const { state, deletedAt = null, diedOn = null } = await c.peerState(peerId, { fresh: true });
    if (isGoneCode(state)) Object.assign(result, { gone: state, deletedAt, diedOn });
    if (state === 'unreachable') result.unreachable = true;
  }

  async function copyToOwnDevices(peerId: string, inner: TextInner): Promise<void> {
    await c._selfSync(peerId, inner).catch(() => {});
  }

  return {
    async _sendWrapped(peerId, obj, outerType = 'message', options = null) {
      const { msgId, envs } = await c._envelopesFor(peerId, obj, outerType);
      const result: SendResult = { msgId, delivered: false, queued: false };
      await postEach(options?.redeliver ? envs.map((env) => ({ ...env, redeliver: true })) : envs, result);
      if (envs.length === 0 && peerId !== c.userId && obj.t !== 'hs') {
        await explainSilence(peerId, result).catch(() => {});
      }
      const { gone, deletedAt, diedOn } = result;
      if (gone) c._peerStateSet(peerId, { state: gone, deletedAt, diedOn });
      return result;
    },

    async send(peerId, text, preview = null, options = null) {
      const inner = textInner(text, preview, options);
      const result = await c._sendWrapped(peerId, inner);
      if (result.gone) throw goneError(result);
      await copyToOwnDevices(peerId, inner);
      return result;
    },

    async sendTextWithId(peerId, msgId, text, preview = null, options = null) {
      const inner = { ...textInner(text, preview, options), msgId };
      const result = await c._sendWrapped(peerId, inner);
      if (result.gone) throw goneError(result);
      if (!result.delivered && !result.queued) throw notSent(result);
      await copyToOwnDevices(peerId, inner);
      return result;
    },
  };
}
