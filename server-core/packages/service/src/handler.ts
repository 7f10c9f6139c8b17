/** The one request handler of a program: makes the request, lets it in, finds the route, writes the answer. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type AnyCode, AppError, errorMessage } from '@tarvesk/basics';
import { vouchFor } from '@tarvesk/basics/connections';
import { refuseCrumbs, sendJson } from '@tarvesk/platform';
import { createClientIp } from './client-ip.ts';
import { isForeignPage } from './foreign-page.ts';
import { createHeavyBodies } from './heavy-bodies.ts';
import { type Packet, unpack } from './packet.ts';
import type { Arrival, ServiceRequest } from './request.ts';
import { type Answer, indexRoutes, Reply, type Route, refuse as refuseAsJson, WRITTEN } from './route.ts';
import { shortTurnOf } from './shared-loop.ts';

/** What comes without a body, and so has its turn before the route. */
export const READING: ReadonlySet<string | undefined> = new Set(['GET', 'HEAD']);

/** For programs whose answers are all for pages of any website too. */
export const JSON_FOR_ANY_PAGE = {
  'access-control-allow-origin': '*',
  'content-type': 'application/json; charset=utf-8',
};

export interface HandlerOptions<Request extends ServiceRequest, Access> {
  readonly routes: readonly Route<Request, Access>[];
  /** `(arrival) => new ServiceRequest(arrival)`, or the program's own subclass. */
  readonly request: (arrival: Arrival) => Request;
  /**
   * Decides before the route: returns the refusal, or null to let the request in. `access` is that of the route, or of
   * the group at this path; undefined where nothing is. Without it every route is open.
   */
  readonly admit?: (request: Request, access: Access | undefined) => Reply | null | Promise<Reply | null>;
  /** Hears how each request that was let in or refused has ended; a reply that its route wrote itself counts as 200. */
  readonly answered?: (request: Request, status: number) => void;
  /** The form of the frame's own refusals: unknown routes, bodies that are too large, and whatever a route throws. */
  readonly refuse?: (status: number, error: string, code?: AnyCode) => Reply;
  /** Go with every reply that has none of the same name. */
  readonly headers?: Readonly<Record<string, string>>;
  /** What a caller learns of a failure that is no `AppError`; by default only that there was one. */
  readonly explain?: (error: unknown) => string;
  /** From `createClientIp`, for a program behind a proxy. */
  readonly clientIp?: (request: IncomingMessage) => string;
  /** The public names under which the program shows pages that send something back to it; by default it has none. */
  readonly isOwnName?: (name: string) => boolean;
  readonly log?: (line: string) => void;
}

export interface Handler {
  (req: IncomingMessage, res: ServerResponse): Promise<void>;
  /**
   * Answers a request that came by another road, through the same checks and routes. Not for routes that write their
   * reply themselves: nobody reads it here.
   */
  take(packet: Packet): Promise<Reply>;
}

export function createHandler<Request extends ServiceRequest, Access>({
  routes,
  request: makeRequest,
  admit = () => null,
  answered = () => {},
  refuse = refuseAsJson,
  headers: always,
  explain = () => 'Внутренняя ошибка',
  clientIp = createClientIp([]),
  isOwnName = () => false,
  log,
}: HandlerOptions<Request, Access>): Handler {
  const heavyBodies = createHeavyBodies();
  const routesAt = indexRoutes(routes);

  async function find(request: Request): Promise<Answer> {
    const { method } = request.req;
    const candidates = routesAt(request.path);
    const route = candidates.find((item) => item.method === method || item.method === '*');
    if (!route?.anyPage && isForeignPage(request.req, isOwnName)) {
      return refuse(403, 'Страницам других сайтов сервер не отвечает', 'foreign-page');
    }
    if (route) request.route = route;
    const refusal = await admit(request, (route ?? candidates.find((item) => item.group))?.access);
    if (refusal) return refusal;
    if (request.isKnown) {
      request.proved();
      vouchFor(request.req.socket, request.owner());
    }
    if (!route) return refuse(404, 'Неизвестный маршрут');
    if (route.path.endsWith('*')) request.rest = request.path.slice(route.path.length - 1);
    if (READING.has(method)) await request.firstTurn();
    return route.handle(request);
  }

  function refusalOf(error: unknown, { method, url = '' }: IncomingMessage): Reply {
    if (error instanceof AppError) {
      const { status, body, headers } = refuse(error.status ?? 500, error.message, error.code);
      return new Reply(status, typeof body === 'string' ? body : { ...body, ...error.details }, headers);
    }
    const [path = ''] = url.split('?');
    // By the route: what a caller writes in the place of "*" may be a secret, as the token of a bot is.
    log?.(`⚠ ${method} ${routesAt(path)[0]?.path ?? path}: ${errorMessage(error)}`);
    return refuse(500, explain(error));
  }

  async function respond(
    req: IncomingMessage,
    res: ServerResponse,
  ): Promise<{ request?: Request; answer: Answer }> {
    let request: Request | undefined;
    let answer: Answer;
    try {
      request = makeRequest({ req, res, clientIp, heavyBodies });
      await shortTurnOf(request.owner());
      answer = await find(request);
    } catch (error) {
      answer = refusalOf(error, req);
    }
    const status = answer instanceof Reply ? answer.status : 200;
    if (status < 400) request?.proved();
    if (request) answered(request, status);
    return { request, answer };
  }

  async function serve(req: IncomingMessage, res: ServerResponse): Promise<void> {
    refuseCrumbs(req);
    // A busy program may read the next request before it has noted that its last answer is out over TLS.
    if (res.socket === null) await nextTurn();
    // Slow requests sent ahead would all be answered at once, and the replies kept until the caller reads them.
    if (res.socket === null) {
      const { status, body } = refuse(429, 'Сначала дождитесь ответа на предыдущий запрос');
      write(res, new Reply(status, body, { connection: 'close' }), always);
      return;
    }
    const { request, answer } = await respond(req, res);
    if (answer === WRITTEN) return;
    try {
      write(res, answer, always);
      request?.holds(res.writableLength);
    } catch (error) {
      // Part of another reply may be out already; only a cut connection tells the caller that it is incomplete.
      if (res.headersSent) res.destroy();
      else write(res, refusalOf(error, req), always);
    }
  }

  async function take(packet: Packet): Promise<Reply> {
    const { req, res } = unpack(packet);
    const { answer } = await respond(req, res);
    // Frees what the request held.
    res.emit('close');
    if (answer === WRITTEN) return refuse(501, 'Этот ответ передаётся только по соединению');
    return answer instanceof Reply ? answer : new Reply(200, answer);
  }

  return Object.assign(serve, { take });
}

function write(res: ServerResponse, answer: object, always: Reply['headers']): void {
  const { status, body, headers: own } = answer instanceof Reply ? answer : new Reply(200, answer);
  const headers = { ...always, ...own };
  if (typeof body !== 'string' && !(body instanceof Uint8Array)) {
    sendJson(res, status, body, headers);
    return;
  }
  res.writeHead(status, { 'content-length': Buffer.byteLength(body), ...headers });
  res.end(body);
}
