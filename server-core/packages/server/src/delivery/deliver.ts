/** Delivers one envelope to one recipient, here or on another homeserver. */
import type { Envelope } from '@tarvesk/wire';
import { createFate } from './fate.ts';
import { createGaps } from './gaps.ts';
import { createGone } from './gone.ts';
import { createLocalDelivery, payerOf } from './local.ts';
import { createMediaPolicy } from './media-policy.ts';
import type { DeliveryOptions, DeliveryResult } from './types.ts';

export function createDelivery(options: DeliveryOptions) {
  const { store, rules, federation } = options;
  const gone = createGone(options);
  const local = createLocalDelivery(options, gone);

  async function deliverHere(envelope: Envelope, isPaid: boolean): Promise<DeliveryResult> {
    const { from } = envelope;
    if (!isPaid) options.intake.records.assertRoom(payerOf(rules, from));
    const { gone: code } = await local.deliverLocal(envelope);
    if (code) return { delivered: false, gone: code, ...gone.goneBody(envelope.to, code) };
    // An envelope that was dropped on purpose counts as delivered. Otherwise its sender would learn of a block, or of
    // an erased chat.
    return { delivered: true };
  }

  async function deliverElsewhere(envelope: Envelope): Promise<DeliveryResult> {
    const result = await federation.federateSend(envelope);
    if (result.ok) return { delivered: true, queued: false };
    const { queued = false, gone: code, deletedAt, diedOn, stale, since } = result;
    return {
      delivered: false,
      queued,
      ...(code && { gone: code }),
      ...(deletedAt && { deletedAt }),
      ...(diedOn && { diedOn }),
      ...(stale && { stale, since }),
    };
  }

  return {
    ...gone,
    isBlockedBy: local.isBlockedBy,
    isUnwelcome: local.isUnwelcome,
    isOutsider: local.isOutsider,
    deliverLocal: local.deliverLocal,
    ...createFate(options),
    ...createGaps(options, gone),
    mediaPolicyFor: createMediaPolicy(store),
    /**
     * With `isPaid` the sender's storage limit is not checked: a scheduled envelope was counted when the sender stored
     * it.
     */
    deliver: async (envelope: Envelope, isPaid = false): Promise<DeliveryResult> =>
      rules.isLocal(envelope.to) ? deliverHere(envelope, isPaid) : deliverElsewhere(envelope),
  };
}

export type Delivery = ReturnType<typeof createDelivery>;
