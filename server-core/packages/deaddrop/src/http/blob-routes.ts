/** The routes by which homeservers leave, list, fetch and confirm sealed packets. */
import { textOr } from '@tarvesk/basics';
import { powVerify } from '@tarvesk/network';
import { Reply, type ServiceRequest } from '@tarvesk/service';
import type { Store } from '../store/store.ts';
import { refused } from '../store/types.ts';
import { type NodeRoute, open, resultReply } from './request.ts';

export interface BlobRouteNeeds {
  store: Store;
  /** The proof of work, in bits, that a sender must do for each packet; 0 for none. */
  powBits: number;
}

const SMALL_BODY = 64 * 1024;
/** The longest list of packet ids, in bytes. It holds some 3,900 of them. */
const LIST_BODY = 256 * 1024;
/**
 * A mailbox with up to so many packets is listed at once. Listing more takes time, so the caller waits for his turn.
 */
const FEW = 100;
/** A packet that is too large by up to so many bytes still gets a refusal. With a larger one the connection is cut. */
const MORE_THAN_A_BLOB = 4096;

const BYTES = { 'content-type': 'application/octet-stream' };

export function blobRoutes({ store, powBits }: BlobRouteNeeds): NodeRoute[] {
  async function put(request: ServiceRequest): Promise<Reply> {
    const header = (name: string): string => textOr(request.req.headers[name], '');
    const msgId = header('x-dd-msgid');
    // The proof of work is checked before the body is read. Otherwise anybody could send megabytes without doing it.
    if (!powVerify(msgId, request.req.headers['x-dd-pow'], powBits)) {
      return resultReply(refused('pow'));
    }
    const blob = await request.rawBody(store.limits.maxBlobBytes + MORE_THAN_A_BLOB);
    const result = await store.put({
      msgId,
      mailbox: header('x-dd-mailbox'),
      epoch: Number(header('x-dd-epoch')),
      expiry: Number(header('x-dd-expiry')),
      blob,
    });
    return resultReply(result);
  }

  async function poll({ body, firstTurn }: ServiceRequest): Promise<object> {
    const fields = await body(SMALL_BODY);
    if (!fields.mailbox) return resultReply(refused('no-mailbox'));
    const mailbox = String(fields.mailbox);
    if (store.countIn(mailbox) > FEW) await firstTurn();
    return { ok: true, items: store.poll(mailbox, Number(fields.since) || 0) };
  }

  return [
    open('PUT', '/dd/put', put),
    { ...open('POST', '/dd/poll', poll), isShort: true },
    open('GET', '/dd/get/*', async ({ rest }) => {
      const blob = await store.get(rest);
      return blob ? new Reply(200, blob, BYTES) : new Reply(404, { ok: false, reason: 'not-found' });
    }),
    open('POST', '/dd/ack', async ({ body }) => {
      const { msgId, pub, sig } = await body(SMALL_BODY);
      return resultReply(store.ack(textOr(msgId, ''), textOr(pub, ''), textOr(sig, '')));
    }),
    open('POST', '/dd/have', async ({ body }) => {
      const { msgIds } = await body(LIST_BODY);
      return { ok: true, ...store.have(Array.isArray(msgIds) ? msgIds : []) };
    }),
  ];
}
