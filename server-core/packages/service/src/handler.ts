/** Handles all requests of a program: checks who may call, runs the route and writes the answer. */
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

/** Methods without a body. Their requests wait for a turn before the route runs, others after the body has come. */
export const READING: ReadonlySet<string | undefined> = new Set(['GET', 'HEAD']);

/** The reply headers of a program whose answers may be read by pages of any website. */
export const JSON_FOR_ANY_PAGE = {
  'access-control-allow-origin': '*',
  'content-type': 'application/json; charset=utf-8',
};

export interface HandlerOptions<Request extends ServiceRequest, Access> {
  readonly routes: readonly Route<Request, Access>[];
  /** `(arrival) => new ServiceRequest(arrival)`, or the program's own subclass. */
  readonly request: (arrival: Arrival) => Request;
  /**
   * Decides before the route runs: returns a refusal, or null to let the request in. `access` is that of the route, or
   * of the path's `group` if the method is unknown. Without `admit` every route is open.
   */
  readonly admit?: (request: Request, access: Access | undefined) => Reply | null | Promise<Reply | null>;
  /** Called with the status of every answered request. A reply that the route wrote itself counts as 200. */
  readonly answered?: (request: Request, status: number) => void;
  /** Makes the refusals for unknown routes, for bodies that are too large, and for errors that a route throws. */
  readonly refuse?: (status: number, error: string, code?: AnyCode) => Reply;
  /** The headers of every reply, unless the reply itself sets them. */
  readonly headers?: Readonly<Record<string, string>>;
  /** The text that a caller gets for an unexpected error. By default it says only that there was one. */
  readonly explain?: (error: unknown) => string;
  /** Finds the caller's address behind a proxy; made by `createClientIp`. */
  readonly clientIp?: (request: IncomingMessage) => string;
  /** Whether the program has pages under this public name. Then it takes requests from them. By default it has none. */
  readonly isOwnName?: (name: string) => boolean;
  readonly log?: (line: string) => void;
}

export interface Handler {
  (req: IncomingMessage, res: ServerResponse): Promise<void>;
  /**
   * Answers a request that came through a mailbox or inside a frame, with the same checks and routes. Routes that write
   * their reply themselves are refused: there is no connection to write to.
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
    // The log names the route, not the path: where the route has "*", the path may hold a secret, such as a bot's token.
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
    // Over TLS a busy program may read the next request before it notices that its last answer has left.
    if (res.socket === null) await nextTurn();
    // A caller who sends requests without reading the answers would fill the memory with replies.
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
      // A part of the reply may have left already. Only a cut connection tells the caller that the rest is missing.
      if (res.headersSent) res.destroy();
      else write(res, refusalOf(error, req), always);
    }
  }

  async function take(packet: Packet): Promise<Reply> {
    const { req, res } = unpack(packet);
    const { answer } = await respond(req, res);
    // Frees the memory that the request held.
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
