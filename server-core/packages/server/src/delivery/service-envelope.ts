/** Messages by which clients exchange keys. They are stored and delivered like others, but no user sees them. */
import type { Envelope } from '@tarvesk/wire';
import type { Store } from '../store/index.ts';

export const isServiceEnvelope = ({ kind, rekey }: Envelope): boolean =>
  kind === 'ek-share' || kind === 'ek-request' || Boolean(rekey);

export const isBetweenPeople = (envelope: Envelope): boolean =>
  Boolean(envelope.from) && envelope.from !== envelope.to && !isServiceEnvelope(envelope);

/** Notes the recipient as a contact of the sender. Users may let only contacts call them or invite them into groups. */
export function noteWritten({ addPeer }: Pick<Store, 'addPeer'>, envelope: Envelope): void {
  if (isBetweenPeople(envelope) && !envelope.roomId) addPeer(envelope.from, envelope.to);
}
