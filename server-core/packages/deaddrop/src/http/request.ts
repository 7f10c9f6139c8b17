/** What the node's routes see of a caller, and what strangers see of the node. */
import { AppError, errorMessage } from '@tarvesk/basics';
import { addressBlock } from '@tarvesk/basics/address-block';
import {
  type Answer,
  createClientIp,
  isLocalOperator,
  LOCAL_PROXY,
  Reply,
  type Route,
  type ServiceRequest,
  WRITTEN,
} from '@tarvesk/service';
import { SHORT_DECOY_BODY } from '@tarvesk/transport/decoy';
import { refused } from '../store/types.ts';

/** `operator` is the person at this machine, or whoever has the status key. To others such a route does not exist. */
export type Access = 'open' | 'operator';

export type NodeRoute = Route<ServiceRequest, Access>;

export const open = (
  method: 'GET' | 'POST' | 'PUT',
  path: string,
  handle: NodeRoute['handle'],
): NodeRoute => ({
  method,
  path,
  access: 'open',
  handle,
});

/** The one page that everybody gets who asks for anything but the protocol. */
export const decoy = (status: 200 | 404): Reply =>
  new Reply(status, SHORT_DECOY_BODY, { server: 'nginx', 'content-type': 'text/html; charset=utf-8' });

/** A proxy on this machine says for whom it asks, in the last entry of this header: those before it are the client's. */
export const clientIp = createClientIp(LOCAL_PROXY, 'x-forwarded-for');

/** Whose share of the store a packet takes up: the operator's own homeserver beside the node has no limit. */
export const senderOf = ({ req, address }: ServiceRequest): string | undefined =>
  isLocalOperator(req) ? undefined : addressBlock(address) || 'unknown';

export const isOperator =
  (hasStatusKey: (given: string) => boolean) =>
  ({ req, query }: ServiceRequest): boolean =>
    isLocalOperator(req) || hasStatusKey(query.get('key') ?? '');

/** `{ ok: true, … }` is a success, whatever else it says. */
export const resultReply = (result: { ok: boolean }): Reply => new Reply(result.ok ? 200 : 400, result);

/**
 * Failures of a known route are told as JSON, never as the decoy. A body over its limit ends the connection: whoever
 * sends that much does not wait for an answer.
 */
export function answered(route: NodeRoute, log: (line: string) => void): NodeRoute {
  async function handle(request: ServiceRequest): Promise<Answer> {
    try {
      return await route.handle(request);
    } catch (error) {
      if (error instanceof AppError && error.status === 413) {
        request.req.destroy();
        return WRITTEN;
      }
      if (error instanceof AppError) return new Reply(error.status ?? 400, refused(error.message));
      // The texts of other failures name files of this machine.
      log(`⚠ ${route.method} ${route.path}: ${errorMessage(error)}`);
      return resultReply(refused('failed'));
    }
  }
  return { ...route, handle };
}
