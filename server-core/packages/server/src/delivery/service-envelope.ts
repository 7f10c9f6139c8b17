/** Envelopes by which clients exchange keys: stored and pushed like messages, but they are none to their users. */
import type { Envelope } from '@tarvesk/wire';
import type { Store } from '../store/index.ts';

export const isServiceEnvelope = ({ kind, rekey }: Envelope): boolean =>
  kind === 'ek-share' || kind === 'ek-request' || Boolean(rekey);

export const isBetweenPeople = (envelope: Envelope): boolean =>
  Boolean(envelope.from) && envelope.from !== envelope.to && !isServiceEnvelope(envelope);

/** Notes that the sender has written to the recipient, who may then answer at length and invite him into groups. */
export function noteWritten({ addPeer }: Pick<Store, 'addPeer'>, envelope: Envelope): void {
  if (isBetweenPeople(envelope) && !envelope.roomId) addPeer(envelope.from, envelope.to);
}
