/** Tells the node's operator from strangers, and says what strangers get to see. */
import { AppError, errorMessage } from '@tarvesk/basics';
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

/** `operator` is a person at this machine or one with the status key. For everybody else such a route doesn't exist. */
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

/** The dull page for callers who ask for anything outside the node's protocol. */
export const decoy = (status: 200 | 404): Reply =>
  new Reply(status, SHORT_DECOY_BODY, { server: 'nginx', 'content-type': 'text/html; charset=utf-8' });

/** The caller's address. When a proxy on this machine passes the request on, this header names it. */
export const clientIp = createClientIp(LOCAL_PROXY, 'x-forwarded-for');

export const isOperator =
  (hasStatusKey: (given: string) => boolean) =>
  ({ req, query }: ServiceRequest): boolean =>
    isLocalOperator(req) || hasStatusKey(query.get('key') ?? '');

export const resultReply = (result: { ok: boolean }): Reply => new Reply(result.ok ? 200 : 400, result);

/**
 * Reports a route's failures as JSON. After a body over the limit the connection is cut: its sender would go on sending
 * and never read an answer.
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
      // The text of an unexpected error may name files of this machine, so the caller doesn't get it.
      log(`⚠ ${route.method} ${route.path}: ${errorMessage(error)}`);
      return resultReply(refused('failed'));
    }
  }
  return { ...route, handle };
}
