/** Sends envelopes to the own homeserver, which delivers them. */
import type { Fields } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { SEND_PATH } from './paths.ts';
import { RequestError } from './request-error.ts';

/** The fields that every envelope from this device begins with. */
export const addressed = (c: Client, to: string) => ({
  type: 'message' as const,
  to,
  from: c.userId,
  ...(c.deviceId && { fromDevice: c.deviceId }),
});

/**
 * Posts the envelope. This also fails when the homeserver could neither deliver nor keep it, for example with a full disk, and
 * when the answer is empty, as from the sign-in page of a public network.
 */
export async function postEnvelope(c: Client, envelope: object): Promise<Fields> {
  const reply = await c._post(SEND_PATH, envelope);
  const isAnswer = Object.keys(reply).length > 0;
  if (isAnswer && (reply.delivered !== false || reply.queued || reply.gone)) return reply;
  throw new RequestError('Сервер не смог сохранить сообщение', 'not-stored');
}
