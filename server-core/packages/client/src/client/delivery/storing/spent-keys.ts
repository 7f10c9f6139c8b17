/**
 * While the host writes, the state it saves may already be without the keys of messages whose texts it has not
 * written. A session opens the last 64 again, so fewer than that lose nothing in a crash.
 */
import { isFields } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ReceivedEnvelope } from '../../types/envelope.ts';

/** Ratchet messages taken while the host writes. */
export const SPENT_MAX = 60;

/** Epoch keys open a message any number of times; the key of a ratchet message is spent. */
export const spendsKey = ({ payload }: ReceivedEnvelope): boolean => isFields(payload) && 'header' in payload;

/** How many keys were spent since the running commit began. */
export const spentKeys = (c: Client): number =>
  c.delivery.commits.running && c.delivery.acknowledges() ? (c.delivery.commits.pending?.spent ?? 0) : 0;
