/**
 * Counts messages that are opened while the host writes. The state that is written may already lack their keys, though
 * their texts are not stored. After a crash a session opens its last 64 messages again, so fewer than that are not lost.
 */
import { isFields } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { ReceivedEnvelope } from '../../types/envelope.ts';

/** The most ratchet messages that are taken while the host writes. */
export const SPENT_MAX = 60;

/**
 * Whether a message opens only once. An epoch key opens it any number of times, but the key of a ratchet message is spent.
 */
export const spendsKey = ({ payload }: ReceivedEnvelope): boolean => isFields(payload) && 'header' in payload;

/** How many keys were spent since the running commit began. */
export const spentKeys = (c: Client): number =>
  c.delivery.commits.running && c.delivery.acknowledges() ? (c.delivery.commits.pending?.spent ?? 0) : 0;
