/** Answers all requests to a node: those of its protocol, and any other with a dull page, as an idle web server would. */
import { bytesEqual, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { createHandler, type Handler, ServiceRequest } from '@tarvesk/service';
import { type Access, answered, clientIp, decoy, isOperator, type NodeRoute } from './request.ts';

export interface NodeHandlerNeeds {
  /** The key that opens the operator's pages from another machine. Without a key they open only on this machine. */
  statusKey: string;
  log: (line: string) => void;
}

/** Checks a key by its hash. Comparing the texts would take longer the more of a guess is right. */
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
      // Known routes write their own refusals, so only unknown paths are refused here.
      refuse: () => decoy(404),
      clientIp,
      log,
    });
  };
