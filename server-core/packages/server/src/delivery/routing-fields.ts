/** The fields by which an envelope finds its way, and by which its copies are found again; and how long it may be. */
import { refusal } from '@tarvesk/basics';
import { type Envelope, type Fields, isFields, MAX_SEALED } from '@tarvesk/wire';
import type { Store } from '../store/index.ts';

const ROUTING_FIELDS = ['from', 'msgId', 'fromDevice', 'toDevice', 'roomId', 'kind', 'sp'];

/** What a client calls one; `assertRoutable` tests its fields. */
export const isEnvelope = (value: unknown): value is Envelope => isFields(value);

/**
 * Tests the fields and the length of an envelope. Devices read messages in order, so on a phone's line all others wait minutes
 * behind a very long one. Only people to whom the recipient has written may send those: a room's homeserver could name any
 * author.
 */
export function assertRoutable(envelope: Fields, from: unknown, { isPeer }: Pick<Store, 'isPeer'>): void {
  if (ROUTING_FIELDS.some((name) => typeof (envelope[name] ?? '') !== 'string'))
    throw refusal('Неверный конверт');
  const { to, roomId } = envelope;
  if (to === from || JSON.stringify(envelope).length <= MAX_SEALED) return;
  if (roomId || !isPeer(String(to), String(from)))
    throw refusal('Слишком длинное сообщение: отправьте его файлом', 413);
}
