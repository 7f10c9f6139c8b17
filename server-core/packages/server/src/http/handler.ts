/** The one request handler: makes the frame, passes the federation gate, finds the route, writes its answer. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { AppError, createHeldBytes, errorMessage, refuseCrumbs, sendJson } from '@tarvesk/platform';
import { FEDERATION } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { Frame } from './frame.ts';
import { type Access, type Answer, Reply, type Route, refuse, WRITTEN } from './route.ts';

type Needs = Pick<Services, 'store' | 'rules' | 'federation' | 'log'>;

const NO_ROUTE = refuse(404, 'Неизвестный маршрут');
const TOO_EARLY = refuse(429, 'Сначала дождитесь ответа на предыдущий запрос');

/** Exact paths are looked up; only the few prefixes are searched. Within a path the first route holds. */
function indexRoutes(routes: readonly Route[]): (path: string) => readonly Route[] {
  const exact = new Map<string, Route[]>();
  const prefixes: Route[] = [];
  for (const route of routes) {
    if (route.path.endsWith('*')) prefixes.push(route);
    else exact.set(route.path, [...(exact.get(route.path) ?? []), route]);
  }
  return (path) => exact.get(path) ?? prefixes.filter((route) => path.startsWith(route.path.slice(0, -1)));
}

/** What callers may make the server hold: bodies that still arrive, and replies that they don't read. */
const HELD = { perOwner: 128 * 1024 * 1024, total: 384 * 1024 * 1024 };

export function createHandler(services: Needs, routes: readonly Route[], held = HELD) {
  const frameNeeds = { store: services.store, rules: services.rules, inFlight: createHeldBytes(held) };
  const routesAt = indexRoutes(routes);

  function refusal(frame: Frame, access: Access): Reply | null {
    if (access === 'open') return null;
    const userId = frame.auth();
    if (!userId) return refuse(401, 'Нужен токен');
    if (access === 'admin' && !services.rules.isAdminUser(userId))
      return refuse(403, 'Только для администратора');
    frame.userId = userId;
    return null;
  }

  async function answer(frame: Frame): Promise<Answer> {
    const { method } = frame.req;
    if (method === 'POST' && frame.path.startsWith(FEDERATION)) {
      const gate = await services.federation.fedGate(frame.req, frame.path, frame.url, frame.readJson);
      if (!gate.ok) return refuse(gate.code ?? 403, gate.error);
      frame.fedOrigin = gate.origin;
      frame.ended = gate.ended;
      if (gate.body) frame.keepBody(gate.body);
    }
    const candidates = routesAt(frame.path);
    const route = candidates.find((item) => item.method === method || item.method === '*');
    const access = route?.access ?? candidates.find((item) => item.group)?.access ?? 'open';
    return refusal(frame, access) ?? (route ? route.handle(frame) : NO_ROUTE);
  }

  /** Another homeserver may repeat a request that failed here, with the same signature. */
  async function answerSigned(frame: Frame): Promise<Answer> {
    let isFailure = true;
    try {
      const result = await answer(frame);
      isFailure = result instanceof Reply && result.status >= 500;
      return result;
    } catch (error) {
      isFailure = !(error instanceof AppError) || (error.status ?? 500) >= 500;
      throw error;
    } finally {
      frame.ended?.(isFailure);
    }
  }

  return async (req: IncomingMessage, res: ServerResponse): Promise<void> => {
    refuseCrumbs(req);
    // A busy server may read the next request before it has noted that its last answer is out over TLS.
    if (res.socket === null) await nextTurn();
    // Slow requests sent ahead would all be answered at once, and the replies kept until the caller reads them.
    if (res.socket === null) {
      sendJson(res, TOO_EARLY.status, TOO_EARLY.body, { connection: 'close' });
      return;
    }
    try {
      const frame = new Frame(req, res, frameNeeds);
      const result = await answerSigned(frame);
      if (result === WRITTEN) return;
      if (result instanceof Reply) sendJson(res, result.status, result.body, result.headers);
      else sendJson(res, 200, result);
      frame.holds(res.writableLength);
    } catch (error) {
      if (res.headersSent) {
        // Part of another reply is out already; only a cut connection tells the caller that it is incomplete.
        res.destroy();
        return;
      }
      const { status = 500, code } = error instanceof AppError ? error : {};
      sendJson(res, status, code ? { error: errorMessage(error), code } : { error: errorMessage(error) });
    }
  };
}
