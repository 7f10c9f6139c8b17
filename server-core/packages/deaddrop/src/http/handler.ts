/** The node's one request handler: the protocol's exact routes, and a dull page for everything else. */
import { bytesEqual, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { createHandler, type Handler, ServiceRequest } from '@tarvesk/service';
import { type Access, answered, clientIp, decoy, isOperator, type NodeRoute } from './request.ts';

export interface NodeHandlerNeeds {
  /** Opens the operator's routes from afar; nothing does when it is empty. */
  statusKey: string;
  log: (line: string) => void;
}

/** Tells nobody by its time how much of a guess was right. */
function keyCheck(key: string): (given: string) => boolean {
  const wanted = sha256(utf8(key));
  return (given) => key !== '' && bytesEqual(sha256(utf8(given)), wanted);
}

export const createNodeHandler =
  ({ statusKey, log }: NodeHandlerNeeds) =>
  (routes: readonly NodeRoute[]): Handler => {
    const mayOperate = isOperator(keyCheck(statusKey));
    const front: NodeRoute = { method: '*', path: '/', access: 'open', handle: () => decoy(200) };
    return createHandler<ServiceRequest, Access>({
      routes: [...routes.map((route) => answered(route, log)), front],
      request: (arrival) => new ServiceRequest(arrival),
      admit: (request, access) => (access === 'operator' && !mayOperate(request) ? decoy(404) : null),
      // Routes answer for themselves: what is left are paths that don't exist.
      refuse: () => decoy(404),
      clientIp,
      log,
    });
  };
