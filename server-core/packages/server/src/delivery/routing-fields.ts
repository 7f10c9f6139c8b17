/** The fields of an envelope by which it is delivered and found again. */
import { refusal } from '@tarvesk/basics';
import { type Envelope, type Fields, isFields } from '@tarvesk/wire';

const ROUTING_FIELDS = ['from', 'msgId', 'fromDevice', 'toDevice', 'roomId', 'kind', 'sp'];

/** Anything that a client sends as an envelope. `assertRoutable` checks its fields. */
export const isEnvelope = (value: unknown): value is Envelope => isFields(value);

export function assertRoutable(envelope: Fields): void {
  if (ROUTING_FIELDS.some((name) => typeof (envelope[name] ?? '') !== 'string'))
    throw refusal('Неверный конверт');
}
