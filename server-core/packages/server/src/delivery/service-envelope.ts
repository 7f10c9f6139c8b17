/** Envelopes by which clients exchange keys: stored and pushed like messages, but they are none to their users. */
import type { Envelope } from '@tarvesk/wire';
import type { Store } from '../store/index.ts';

export const isServiceEnvelope = ({ kind, rekey }: Envelope): boolean =>
  kind === 'ek-share' || kind === 'ek-request' || Boolean(rekey);

export const isBetweenPeople = (envelope: Envelope): boolean =>
  Boolean(envelope.from) && envelope.from !== envelope.to && !isServiceEnvelope(envelope);

/** The recipient counts among the contacts of the sender, who may let only contacts call or invite. */
export function noteWritten({ addPeer }: Pick<Store, 'addPeer'>, envelope: Envelope): void {
  if (isBetweenPeople(envelope) && !envelope.roomId) addPeer(envelope.from, envelope.to);
}
