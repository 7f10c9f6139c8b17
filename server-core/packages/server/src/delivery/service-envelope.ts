/** Envelopes by which clients exchange keys: stored and pushed like messages, but they are none to their users. */
import type { Envelope } from '@tarvesk/wire';

export const isServiceEnvelope = ({ kind, rekey }: Envelope): boolean =>
  kind === 'ek-share' || kind === 'ek-request' || Boolean(rekey);
