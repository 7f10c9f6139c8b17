/**
 * The fields by which an envelope finds its way, and by which its copies are found again. They stand in indexes and in
 * notices, so they are short.
 */
import { AppError } from '@tarvesk/basics';
import { asText, type Envelope, type Fields, isFields, MAX_ID } from '@tarvesk/wire';

const ROUTING_FIELDS = ['from', 'msgId', 'fromDevice', 'toDevice', 'roomId', 'kind', 'sp'];
const MAX_MSG_ID = 256;

/** Also true without an id. */
export const isShortId = (msgId: unknown): boolean => asText(msgId).length <= MAX_MSG_ID;

/** A user's or a room's name, or none. */
export const isShortName = (value: unknown): boolean =>
  value == null || (typeof value === 'string' && value.length <= MAX_ID);

/** What a client calls one; `assertRoutable` tests its fields. */
export const isEnvelope = (value: unknown): value is Envelope => isFields(value);

export function assertRoutable(envelope: Fields): void {
  if (ROUTING_FIELDS.every((name) => isShortName(envelope[name])) && isShortId(envelope.msgId)) return;
  throw new AppError('Неверный конверт', { status: 400 });
}
