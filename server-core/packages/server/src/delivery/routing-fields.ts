/** The fields by which an envelope finds its way, and by which its copies are found again. */
import { refusal } from '@tarvesk/basics';
import { type Envelope, type Fields, isFields } from '@tarvesk/wire';

const ROUTING_FIELDS = ['from', 'msgId', 'fromDevice', 'toDevice', 'roomId', 'kind', 'sp'];

/** What a client calls one; `assertRoutable` tests its fields. */
export const isEnvelope = (value: unknown): value is Envelope => isFields(value);

export function assertRoutable(envelope: Fields): void {
  if (ROUTING_FIELDS.some((name) => typeof (envelope[name] ?? '') !== 'string'))
    throw refusal('Неверный конверт');
}
